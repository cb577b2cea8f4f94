import { useEffect } from "react";
import { onceSeenFor } from "../../asking/while-seen.ts";
import { closeGaps, screenTitle } from "../../hands/what-goes.ts";
import { useSidebarCollapsed } from "../../lib/ui-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { toastClass } from "../../ui/toast.ts";

const UNDO_TOAST_MS = 8_000;

/**
 * Stands after the screen, so that Tab reaches "Undo" from the message box. Where there is no sidebar that
 * it could cover, screens have their buttons below, and nothing to press in the corner above.
 */
export function UndoToast({ hasSidebar }: { hasSidebar: boolean }) {
  const collapsed = useSidebarCollapsed();
  const toast = useUndoToastStore((state) => state.toast);
  const dismiss = useUndoToastStore((state) => state.dismiss);

  useEffect(() => {
    // The window may be hidden when a change fails: the toast waits until it can be read.
    return toast ? onceSeenFor(UNDO_TOAST_MS, () => dismiss(toast.id)) : undefined;
  }, [toast, dismiss]);

  const undo = () => {
    closeGaps();
    dismiss(toast?.id);
    toast?.onUndo?.();
  };

  return (
    <div
      className={cx(
        "absolute z-30 max-w-54",
        hasSidebar ? "bottom-14" : "top-3",
        hasSidebar && collapsed ? "left-17" : "left-3",
      )}
    >
      {toast && (
        <div key={toast.id} className={toastClass}>
          <p className="line-clamp-10 min-w-0 flex-1 break-words">{toast.message}</p>
          {toast.onUndo && (
            <Button
              ref={lendFocus}
              look="quiet"
              size="small"
              className="-mr-1.5 text-accent!"
              onClick={undo}
            >
              Undo
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

/**
 * "Undo" is there for seconds only, so it takes the focus while the user works in the sidebar by keyboard.
 * When it goes, the focus returns to where it came from. That may be nowhere, as when Tab began anew
 * at the window's end: then the screen's title gets it.
 */
function lendFocus(button: HTMLButtonElement): () => void {
  let lender: EventTarget | null = null;
  button.addEventListener("focus", ({ relatedTarget }) => {
    lender = relatedTarget;
  });
  const focused = document.activeElement;
  if (focused?.closest("nav") && focused.matches(":focus-visible")) button.focus();
  return () => {
    if (document.activeElement !== button) return;
    const place = lender instanceof HTMLElement && lender.isConnected ? lender : screenTitle();
    place?.focus();
  };
}
