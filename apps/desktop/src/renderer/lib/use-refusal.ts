import { useState } from "react";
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
  return [refusal, say] as const;
}

/** The toast alone, for a place whose store says the refusal. */
export function useToastIfLeft(): (text: string) => void {
  const isShown = useIsShown();
  return (text) => {
    if (!isShown()) useUndoToastStore.getState().show(text);
  };
}
