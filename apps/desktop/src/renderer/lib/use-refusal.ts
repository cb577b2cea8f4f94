import { useState } from "react";
import { untilKnown } from "./outcome-unknown.ts";
import { useUndoToastStore } from "./undo-toast-store.ts";
import { useIsShown } from "./use-is-shown.ts";

/**
 * Why a change failed, for the place where it was asked for. Whoever has left that place meanwhile
 * is told in a toast, with `what` could not be done: he would otherwise take the change for made.
 */
export function useRefusal(what: string) {
  const [refusal, setRefusal] = useState<string | null>(null);
  const sayIfLeft = useToastIfLeft();
  /** `reason` is for the toast, where the text repeats what `what` says. */
  const say = (text: string | null, reason: string | null = text): void => {
    setRefusal(text);
    if (reason) sayIfLeft(`${what}: ${reason}`);
  };
  /** Says what becomes of a change, and answers whether it was made. */
  async function follow(
    change: Promise<unknown>,
    textOf: (error: unknown) => string,
    reasonOf = textOf,
  ): Promise<boolean> {
    say(null);
    try {
      await untilKnown(change, say);
      say(null);
      return true;
    } catch (error) {
      say(textOf(error), reasonOf(error));
      return false;
    }
  }
  return [refusal, say, follow] as const;
}

/** The toast alone, for a place whose store says the refusal. */
export function useToastIfLeft(): (text: string) => void {
  const isShown = useIsShown();
  return (text) => {
    if (!isShown()) useUndoToastStore.getState().show(text);
  };
}
