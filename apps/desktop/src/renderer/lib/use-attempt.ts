import { useState } from "react";
import { plainError } from "./ipc-error.ts";
import { useUndoToastStore } from "./undo-toast-store.ts";
import { useIsShown } from "./use-is-shown.ts";

/**
 * For work whose failure is said elsewhere on its screen: whether it runs, and what follows its
 * success. Once the component is gone, a failure comes as a toast and nothing follows a success: a
 * form that was left must not close its successor.
 */
export function useAttempt() {
  const [busy, setBusy] = useState(false);
  const isShown = useIsShown();

  const attempt = async (work: () => Promise<unknown>, onDone?: () => void) => {
    if (busy) return;
    setBusy(true);
    await work().then(
      () => isShown() && onDone?.(),
      (failure) => isShown() || useUndoToastStore.getState().show(plainError(failure)),
    );
    setBusy(false);
  };
  return [busy, attempt] as const;
}
