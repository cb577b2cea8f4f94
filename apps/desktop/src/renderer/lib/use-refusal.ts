import { useState } from "react";
import { useUndoToastStore } from "./undo-toast-store.ts";
import { useIsShown } from "./use-is-shown.ts";

/**
 * Why a change failed, for the place where it was asked for. Whoever has left that place meanwhile
 * is told in a toast: he would otherwise take the change for made.
 */
export function useRefusal() {
  const [refusal, setRefusal] = useState<string | null>(null);
  const sayIfLeft = useToastIfLeft();
  const say = (text: string | null): void => {
    setRefusal(text);
    if (text) sayIfLeft(text);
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
