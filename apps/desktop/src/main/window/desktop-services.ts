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
  /** A page is gone: ends its live views and conversation watches, or those of every page. */
  releasePage(page?: number): void;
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
