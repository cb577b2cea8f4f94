import type { MessageBoxOptions } from "electron";
import type { Leaving } from "../../shared/app.ts";
import { inBackground } from "../lib/in-background.ts";
import { quietTimeout } from "../lib/timers.ts";

/** Where the HQ in use is on this computer. */
const QUIT_HQ_DIALOG = {
  type: "warning",
  defaultId: 0,
  cancelId: 0,
  message: "Quit orvanta?",
  detail: "Your phone and web app lose this HQ until you open orvanta again. Running tasks stop.",
} satisfies MessageBoxOptions;

/** The HQ in use is on another computer. */
export const HQ_STAYS_ON = "Your HQ runs on another computer. It keeps running.";

/** The one of this computer may run on beside it, and doesn't start again with the application. */
const OTHER_HQ_STOPS =
  "The HQ on this computer stops, and so do its running tasks. Your phone and web app lose it until you use it here again.";

/** Of whatever ends the application before a deployed HQ was taken into use. */
export const NEW_HQ_IS_LOST =
  "You are not using the new HQ on your server yet. If you continue, you will have to deploy it again.";

/** Of whatever ends the application while the disk takes no drafts. */
export const TYPED_IS_LOST =
  "The disk is full or can't be written to. Text that you haven't sent or saved may be lost: copy it, or free some space first.";

const quitDialog = (button: string, effects: readonly (string | false)[]) => ({
  ...QUIT_HQ_DIALOG,
  buttons: ["Cancel", button],
  detail: effects.filter(Boolean).join(" "),
});

export interface QuitFlowDeps {
  readonly closeSheetSeen: () => Promise<boolean>;
  readonly hideToTray: () => void;
  /** Whether the page took over the question. */
  readonly askPage: (leaving: Leaving) => Promise<boolean>;
  readonly noticeHqStopping: () => void;
  readonly stopHq: () => Promise<void>;
  readonly quit: () => void;
  /** Starts orvanta again once it has quit. */
  readonly relaunch: () => void;
  readonly confirm: (box: MessageBoxOptions) => Promise<boolean>;
  /** Says what would end with the application, if anything. */
  readonly losses: () => string;
  readonly hasTray: () => boolean;
  readonly hqRuns: () => boolean;
  /** Whether one runs on this computer, used or not. */
  readonly isHqHere: () => Promise<boolean>;
  /** Whether the HQ in use is on another computer. */
  readonly isHqElsewhere: () => Promise<boolean>;
  readonly windowFocused: () => boolean;
  readonly windowExists: () => boolean;
  readonly showWindow: () => void | Promise<void>;
}

/**
 * What the next request to quit does. "announced": it goes ahead, if it comes soon. While the HQ is
 * being stopped it waits, and comes again by itself.
 */
type NextQuit = "asks" | "announced" | "goes ahead" | "waits for the HQ";

export type QuitFlow = ReturnType<typeof createQuitFlow>;

/** Closing hides and the HQ lives on: decides, for each close and quit, what the user means. */
export function createQuitFlow(deps: QuitFlowDeps) {
  let nextQuit: NextQuit = "asks";
  let stoppingHq: Promise<void> | undefined;
  let isWantedAgain = false;

  const sheetSeen = () => deps.closeSheetSeen().catch(() => false);
  const answerClose = (answer: () => Promise<void>) =>
    inBackground(answer(), "[quit] close request failed:");

  /** Leaves the HQ running. Asks first, until the user has seen the question once. */
  const leaveOrAsk = async (leaving: Leaving) => {
    const leave = leaving === "quit" ? quitAlone : deps.hideToTray;
    if ((await sheetSeen()) || !deps.windowExists()) return leave();
    // A taskbar closes minimised windows too, and nobody would see the question there.
    if (!deps.windowFocused()) await deps.showWindow();
    if (!(await deps.askPage(leaving))) await leave();
  };

  /** Names the HQ that stops only if there is one. */
  const quitQuestion = async () => {
    const isElsewhere = await deps.isHqElsewhere();
    const isHere = await deps.isHqHere();
    return quitDialog(isHere ? "Quit and stop HQ" : "Quit", [
      isElsewhere && HQ_STAYS_ON,
      isHere && (isElsewhere ? OTHER_HQ_STOPS : QUIT_HQ_DIALOG.detail),
      deps.losses(),
    ]);
  };

  let asked = new AbortController();
  /** The tray, keys and pages lead here. The newest question is in sight, and closes the one before. */
  const confirm = async (box: MessageBoxOptions) => {
    asked.abort();
    asked = new AbortController();
    const { signal } = asked;
    return (await deps.confirm({ ...box, signal })) && !signal.aborted;
  };

  const quitAlone = async () => {
    // The stop of the HQ ends in a quit too.
    if (stoppingHq) return void quitWithHq();
    const losses = deps.losses();
    if (losses && !(await confirm(quitDialog("Quit", [losses])))) return;
    nextQuit = "goes ahead";
    deps.quit();
  };

  const quitWithHq = () => {
    isWantedAgain = false;
    stoppingHq ??= (async () => {
      nextQuit = "waits for the HQ";
      if (await deps.isHqHere()) deps.noticeHqStopping();
      try {
        await deps.stopHq();
      } catch (error) {
        console.error("[quit] could not stop the HQ:", error);
      }
      nextQuit = "goes ahead";
      if (isWantedAgain) deps.relaunch();
      deps.quit();
    })();
    return stoppingHq;
  };

  return {
    /** The next quit goes ahead without questions. */
    isQuitting: () => nextQuit !== "asks",
    allowQuit() {
      nextQuit = "goes ahead";
    },
    /**
     * For a quit that something else is about to ask for; when none begins, questions return. The
     * answer brings them back at once.
     */
    allowQuitFor(milliseconds: number): () => void {
      if (nextQuit === "asks") nextQuit = "announced";
      // The system waits for nobody.
      if (nextQuit === "waits for the HQ") nextQuit = "goes ahead";
      const takeBack = () => {
        cancelTimer();
        if (nextQuit === "announced") nextQuit = "asks";
      };
      const cancelTimer = quietTimeout(takeBack, milliseconds);
      return takeBack;
    },
    onBeforeQuit(event: { preventDefault(): void }): void {
      if (nextQuit === "waits for the HQ") {
        answerClose(quitWithHq);
      } else if (nextQuit === "asks" && deps.hqRuns()) {
        answerClose(() => leaveOrAsk(deps.hasTray() ? "hide" : "quit"));
      } else if (nextQuit === "asks" && deps.losses()) {
        answerClose(quitAlone);
      } else {
        nextQuit = "goes ahead";
        return;
      }
      event.preventDefault();
    },
    /**
     * The user opens orvanta. While its HQ is still being stopped, the quit leads to a new start, unless
     * another quit follows.
     */
    onOpened() {
      isWantedAgain = nextQuit === "waits for the HQ";
    },
    requestClose() {
      if (nextQuit !== "asks") return;
      const leaving = deps.hasTray() ? "hide" : "minimise";
      answerClose(async () => (deps.hqRuns() ? leaveOrAsk(leaving) : deps.hideToTray()));
    },
    /** The HQ lives on. Asks only where that isn't all that the quit would end. */
    quitAlone,
    quitWithHq,
    /** Confirms first; answers once the quit is on its way, or at once when the user cancels. */
    async quitHqFromTray(onConfirmed?: () => Promise<void>): Promise<void> {
      const question = await quitQuestion();
      if (!stoppingHq && !(await confirm(question))) return;
      await onConfirmed?.().catch((error: unknown) => {
        console.error("[quit] could not save the close sheet choice:", error);
      });
      await quitWithHq();
    },
  };
}
