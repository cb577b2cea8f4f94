import { onceSeenFor } from "../asking/while-seen.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { createHqStore } from "../lib/hq-store.ts";
import { say } from "../lib/say.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { cx } from "../ui/cx.ts";
import { toastClass } from "../ui/toast.ts";

const TOAST_MS = 3_500;

interface Toast {
  readonly text: string;
  readonly isFailure?: boolean;
}

/** One place for what the HQ did by itself, one for what the user has changed. */
type Slot = "compaction" | "change";

const useToasts = createHqStore<Partial<Record<Slot, Toast | null>>>(() => ({}));

/** Says something for a moment, while the window can be seen; it takes the place of what its slot says already. */
export function showToast(slot: Slot, toast: Toast): void {
  useToasts.setState({ [slot]: toast });
  say(toast.text);
  onceSeenFor(TOAST_MS, () => {
    if (useToasts.getState()[slot] === toast) useToasts.setState({ [slot]: null });
  });
}

/** On another screen, where these toasts don't stand, the window's own one tells. */
export function showFailure(text: string): void {
  if (useChatStore.getState().mainChatSurfaceActive) showToast("change", { text, isFailure: true });
  else useUndoToastStore.getState().show(text);
}

export function Toasts() {
  const { compaction, change } = useToasts();
  return (
    <div className="wrap-anywhere pointer-events-none absolute inset-x-3 top-12 z-20 flex flex-col items-end gap-2">
      {[compaction, change].map(
        (toast) =>
          toast && (
            <p
              key={toast.text}
              className={cx(toastClass, toast.isFailure ? "text-bad" : "text-accent")}
            >
              {toast.text}
            </p>
          ),
      )}
    </div>
  );
}
