import { create } from "zustand";
import type { ShortcutCommand } from "../../shared/shortcuts.ts";

interface ShortcutStore {
  /** A new record for each request, so that the same command counts twice. */
  readonly pending: { readonly command: ShortcutCommand } | null;
  request(command: ShortcutCommand): void;
  clear(): void;
}

/** Hands a command from the window's frame to the chat screen. */
export const useShortcutStore = create<ShortcutStore>()((set) => ({
  pending: null,
  request: (command) => set({ pending: { command } }),
  clear: () => set({ pending: null }),
}));
