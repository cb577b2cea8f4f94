import type { MessageBoxOptions } from "electron";
import { singleFlight } from "../../shared/single-flight.ts";
import { errorMessage } from "../lib/error-message.ts";
import { HQ_STAYS_ON } from "../quit/quit-flow.ts";
import { type Activity, installUpdateWhenIdle } from "./idle-install.ts";

const RESTART_UPDATE_DIALOG = {
  type: "question",
  buttons: ["Cancel", "Restart to update"],
  defaultId: 1,
  cancelId: 0,
  message: "Restart to update?",
  detail: "The HQ restarts too. Your phone reconnects when the HQ is back.",
} satisfies MessageBoxOptions;

const INSTALL_FAILED_DIALOG = {
  type: "error",
  buttons: ["OK"],
  message: "orvanta could not install the update",
  detail: "This version keeps running. Try again later.",
} satisfies MessageBoxOptions;

interface InstallOptions {
  /** Shows no window of the installer. */
  readonly silent: boolean;
}

/** Quits the application and installs; throws when it can't. */
export type Installer = (options: InstallOptions) => void;

export interface ReadyUpdateDeps extends Activity {
  /** Says what would end with the application, if anything. */
  readonly losses: () => string;
  /** Answers the index of the chosen button. */
  readonly ask: (box: MessageBoxOptions) => Promise<number>;
  /** Lets the next quit pass without questions; the answer takes that back. */
  readonly allowQuit: () => () => void;
  /** Whether the HQ in use is on another computer. */
  readonly isHqElsewhere: () => Promise<boolean>;
  readonly onReady: (version: string) => void;
}

export type ReadyUpdate = ReturnType<typeof createReadyUpdate>;

/** The update that was downloaded, until it is installed. */
export function createReadyUpdate(deps: ReadyUpdateDeps) {
  let ready: { install: Installer; version: string; stopWaiting: () => void } | undefined;

  const restartForUpdate = (options: InstallOptions): boolean => {
    if (!ready) return false;
    const takeBackQuit = deps.allowQuit();
    try {
      ready.install(options);
      return true;
    } catch (error) {
      console.error("[km] could not install the update:", errorMessage(error));
      takeBackQuit();
      return false;
    }
  };

  return {
    updateReadyVersion: () => ready?.version ?? null,

    markUpdateReady(install: Installer, version: string): void {
      ready?.stopWaiting();
      const stopWaiting = installUpdateWhenIdle(deps, () => restartForUpdate({ silent: true }));
      ready = { install, version, stopWaiting };
      deps.onReady(version);
    },

    /** Asks first; answers whether the install started. */
    confirmRestartForUpdate: singleFlight(async () => {
      if (!ready) return false;
      const detail = (await deps.isHqElsewhere()) ? HQ_STAYS_ON : RESTART_UPDATE_DIALOG.detail;
      const losses = deps.losses();
      const question = {
        ...RESTART_UPDATE_DIALOG,
        detail,
        ...(losses && { detail: `${detail} ${losses}`, defaultId: 0 }),
      };
      if ((await deps.ask(question)) !== 1) return false;
      if (restartForUpdate({ silent: false })) return true;
      await deps.ask(INSTALL_FAILED_DIALOG);
      return false;
    }),
  };
}
