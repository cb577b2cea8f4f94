import type { ConversationRef } from "../../shared/conversations.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import type { ChatState } from "./chat-store/state.ts";
import { summaryOf } from "./chat-store/summaries.ts";
import { keyOrNull } from "./conversation-keys.ts";

/** Says why something failed that was asked for in a chat, if the user has left it and takes it for done. */
export function tellIfLeft(
  state: ChatState,
  ref: ConversationRef | null,
  what: string,
  reason: string,
): void {
  const isSelected = keyOrNull(ref) === keyOrNull(state.selectedConversationRef);
  const chat = ref && summaryOf(state, ref);
  if (!chat || (isSelected && state.mainChatSurfaceActive)) return;
  useUndoToastStore.getState().show(`${what} in “${chat.title}”: ${reason}`);
}
