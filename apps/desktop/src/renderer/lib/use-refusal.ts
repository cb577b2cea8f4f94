import { useState } from "react";
import { useUndoToastStore } from "./undo-toast-store.ts";
import { useIsShown } from "./use-is-shown.ts";

/**
 * Why a change failed, for the place where it was asked for. Whoever has left that place meanwhile
 * is told in a toast: he would otherwise take the change for made.
 */
export function useRefusal() {
  const [refusal, setRefusal] = useState<string | null>(null);
  const isShown = useIsShown();
  const say = (text: string | null): void => {
    if (isShown()) setRefusal(text);
    else if (text) useUndoToastStore.getState().show(text);
  };
  return [refusal, say] as const;
}
