import { create } from "zustand";
import { say } from "./say.ts";

interface UndoToast {
  readonly id: number;
  readonly message: string;
  readonly onUndo: (() => void) | null;
}

interface UndoToastStore {
  readonly toast: UndoToast | null;
  /** Answers the id of the toast. */
  show(message: string, onUndo?: () => void): number;
  /** With the id of a toast that has been replaced, it does nothing. */
  dismiss(id?: number): void;
}

let lastId = 0;

export const useUndoToastStore = create<UndoToastStore>()((set, get) => ({
  toast: null,
  show(message, onUndo) {
    lastId += 1;
    say(onUndo ? `${message} Undo` : message);
    set({ toast: { id: lastId, message, onUndo: onUndo ?? null } });
    return lastId;
  },
  dismiss(id) {
    const { toast } = get();
    if (toast && (id === undefined || id === toast.id)) set({ toast: null });
  },
}));
