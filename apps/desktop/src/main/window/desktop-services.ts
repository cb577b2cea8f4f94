import type { Installer } from "../update/ready-update.ts";

/**
 * All that the windows know of the services behind them. It is read whenever an event fires, so a
 * window made during the start uses the services as soon as they exist.
 */
export interface DesktopServices {
  startBackgroundServices(): Promise<void>;
  isQuitting(): boolean;
  /** Asks whether to quit and stop the HQ, and does both. */
  quitHqFromTray(): Promise<void>;
  onWindowHidden(): void;
  requestClose(): void;
  hasTray(): boolean;
  /** The system is about to end the session, so the next quit asks nothing. */
  allowSystemEnd(): void;
  setUpdateReady(install: Installer, version: string): void;
  /** The main window's page is gone or begins anew: ends its live view and conversation watches. */
  releasePage(): void;
}

/** Stands in until the services exist, and for good when they can't be built. */
export const inertServices = (quit: () => void): DesktopServices => ({
  startBackgroundServices: async () => undefined,
  isQuitting: () => true,
  quitHqFromTray: async () => quit(),
  onWindowHidden: () => undefined,
  requestClose: () => undefined,
  hasTray: () => false,
  allowSystemEnd: () => undefined,
  setUpdateReady: () => undefined,
  releasePage: () => undefined,
});
