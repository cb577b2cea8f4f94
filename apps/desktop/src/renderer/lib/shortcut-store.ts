import { create } from "zustand";
import type { ChatCommand } from "../../shared/shortcuts.ts";

interface ShortcutStore {
  /** A new record for each request, so that the same command counts twice. */
  readonly pending: { readonly command: ChatCommand } | null;
  request(command: ChatCommand): void;
  clear(): void;
}

/** Hands a command from the window's frame to the chat screen. */
export const useShortcutStore = create<ShortcutStore>()((set) => ({
  pending: null,
  request: (command) => set({ pending: { command } }),
  clear: () => set({ pending: null }),
}));
