import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import type { ChatState } from "./chat-store/state.ts";
import { summaryOf } from "./chat-store/summaries.ts";
import type { ConversationKey } from "./conversation-keys.ts";

/** Says why something failed that was asked for in a chat, if the user has left it and takes it for done. */
export function tellIfLeft(
  state: ChatState,
  key: ConversationKey | null,
  what: string,
  reason: string,
): void {
  const isSelected = key === state.selectedKey;
  const chat = key && summaryOf(state, key);
  if (!chat || (isSelected && state.mainChatSurfaceActive)) return;
  useUndoToastStore.getState().show(`${what} in “${chat.title}”: ${reason}`);
}
