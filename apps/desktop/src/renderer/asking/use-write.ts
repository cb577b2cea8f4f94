import { useRef, useState } from "react";
import { ipcErrorMessage } from "./ipc-error.ts";
import { tellLateChange } from "./late-changes.ts";
import { useIsShown } from "./use-is-shown.ts";
import { useRefusal, type Wish } from "./use-refusal.ts";

export const SAVE_FAILED = "Could not save. Try again.";

interface Write {
  readonly busy: boolean;
  /** Why the last one failed, until the next begins. */
  readonly failure: string | null;
  /**
   * Does nothing while another one runs. `onDone` follows a success unless the component is gone:
   * a form that was left must not close its successor. Answers whether the change was made, also
   * where that was known only later, which ends `work` early. `undone` says what this one was to do.
   */
  readonly run: (
    work: () => Promise<unknown>,
    onDone?: () => void,
    undone?: string,
  ) => Promise<boolean>;
  /** The failure has been seen, or is beside the point by now. */
  readonly clear: () => void;
}

/**
 * One change at a time, with what its controls need to say about it. Users who have left the page
 * meanwhile are told that their wish was not done: "The routine could not be saved".
 */
export function useWrite(
  wish: Wish,
  failureText: string | ((error: unknown) => string) = ipcErrorMessage,
): Write {
  const [busy, setBusy] = useState(false);
  const [failure, say, follow] = useRefusal(wish);
  const isRunning = useRef(false);
  const isShown = useIsShown();

  const textOf = typeof failureText === "string" ? () => failureText : failureText;

  const run: Write["run"] = async (work, onDone, undone) => {
    if (isRunning.current) return false;
    isRunning.current = true;
    setBusy(true);
    let isWorkOver = false;
    const working = work().then(() => {
      isWorkOver = true;
    });
    // Until it is known what became of the change, nobody can ask for it twice.
    const isDone = await (undone === undefined
      ? follow(working, textOf, ipcErrorMessage)
      : follow(working, (error) => `${undone} ${ipcErrorMessage(error)}`));
    const isHere = isShown();
    if (isDone && isHere) onDone?.();
    // Work that ended early has shown nothing of it.
    if (isDone && !(isHere && isWorkOver)) tellLateChange();
    isRunning.current = false;
    setBusy(false);
    return isDone;
  };
  return { busy, failure, run, clear: () => say(null) };
}
