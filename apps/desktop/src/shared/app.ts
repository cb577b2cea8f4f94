export type BuildChannel = "dev" | "qa" | "staging" | "production";

/**
 * What becomes of the window, and of the application behind it, when the user leaves it and the HQ
 * works on. Where the desktop shows no tray icons, a closed window would be gone for good.
 */
export type Leaving = "hide" | "minimise" | "quit";

export interface BuildInfo {
  readonly version: string;
  readonly channel: BuildChannel;
}

export interface LogPaths {
  readonly km: string;
  readonly gateway: string;
  readonly dataDir: string;
}

export interface UpdateInfo {
  readonly version: string;
}

export interface UpdateCheckAnswer {
  readonly state: "failed" | "none" | "downloading";
  /** With "downloading". */
  readonly version?: string;
}

/** Page arguments by which the main process tells a window's bridge script who it serves. */
export const COMPANION_WINDOW_ARG = "--orvanta-companion";
export const TEST_LABEL_ARG = "--orvanta-test-label=";
export const ACCOUNT_KEY_ARG = "--orvanta-account-key=";
