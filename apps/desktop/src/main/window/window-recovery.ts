import type { BrowserWindow, MessageBoxOptions } from "electron";
import { quietTimeout } from "../lib/timers.ts";

const MAX_AUTO_RELOADS = 3;
const AUTO_RELOAD_WINDOW_MS = 5 * 60_000;

/** Chromium's word for a page that was told to stay, as by a link that leads outside. */
const ERR_ABORTED = -3;
const LOOK_AGAIN_MS = 1000;

const RELOAD = "Reload window";
const QUIT = "Quit orvanta…";

interface Question {
  readonly title: string;
  readonly detail: string;
  readonly buttons: readonly [string, string];
}

const CRASHED: Question = {
  title: "The orvanta window stopped working",
  detail:
    "orvanta reloaded it 3 times in 5 minutes, and it stopped again. " +
    "Your HQ and your agents continue to run.",
  buttons: [RELOAD, QUIT],
};

const HANGS: Question = {
  title: "The orvanta window does not respond",
  detail:
    "You can wait, or reload the window. Your HQ and your agents continue to run. " +
    "A reload keeps what you wrote, except keys and passwords.",
  buttons: ["Wait", RELOAD],
};

/** Whether a page whose process was lost may be loaded again; not when that keeps happening. */
export function createReloadLimit(): () => boolean {
  let reloads: readonly number[] = [];
  return () => {
    const time = performance.now();
    reloads = reloads.filter((reload) => time - reload < AUTO_RELOAD_WINDOW_MS);
    if (reloads.length >= MAX_AUTO_RELOADS) return false;
    reloads = [...reloads, time];
    return true;
  };
}

/** Reloads a page whose process or files were lost; asks the user when that keeps happening or it hangs. */
export function installWindowRecovery(
  window: BrowserWindow,
  deps: {
    ask: (question: MessageBoxOptions & { signal: AbortSignal }) => Promise<number>;
    /** Answers when the quit is on its way, or when the user has cancelled it. */
    quit: () => Promise<void>;
    isQuitting: () => boolean;
  },
): void {
  const mayReload = createReloadLimit();
  let open: { readonly question: Question; readonly cancel: AbortController } | undefined;

  const ask = async (question: Question): Promise<string | undefined> => {
    const asked = { question, cancel: new AbortController() };
    const { signal } = asked.cancel;
    open = asked;
    try {
      const choice = await deps.ask({
        type: "warning",
        title: question.title,
        message: question.title,
        detail: question.detail,
        buttons: [...question.buttons],
        defaultId: 0,
        cancelId: 0,
        noLink: true,
        signal,
      });
      // A box that was closed from here answers as if its cancel button had been pressed.
      return signal.aborted ? undefined : question.buttons[choice];
    } catch (error) {
      console.error("[km] could not ask about the window:", error);
      return undefined;
    } finally {
      if (open === asked) open = undefined;
    }
  };

  window.webContents.on("render-process-gone", async (_event, { reason }) => {
    if (reason === "clean-exit" || deps.isQuitting() || open?.question === CRASHED) return;
    open?.cancel.abort();
    if (mayReload()) {
      window.webContents.reload();
      return;
    }
    const choice = await ask(CRASHED);
    if (choice === QUIT) await deps.quit();
    if (choice && !deps.isQuitting() && !window.isDestroyed()) window.webContents.reload();
  });

  // The files may just be replaced, or the pages' server starts anew.
  window.webContents.on("did-fail-load", (_event, code, _text, _url, isMainFrame) => {
    if (!isMainFrame || code === ERR_ABORTED) return;
    quietTimeout(() => window.isDestroyed() || window.webContents.reload(), LOOK_AGAIN_MS);
  });

  window.on("unresponsive", async () => {
    if (open || deps.isQuitting()) return;
    const choice = await ask(HANGS);
    if (choice === RELOAD && !window.isDestroyed()) window.webContents.forcefullyCrashRenderer();
  });

  window.on("responsive", () => {
    if (open?.question === HANGS) open.cancel.abort();
  });
}
