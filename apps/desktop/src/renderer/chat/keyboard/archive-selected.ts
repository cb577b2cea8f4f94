import { refusalFor } from "../../chat-state/chat-errors.ts";
import { rowOf } from "../../chat-state/chat-store/summaries.ts";
import { shownChatKey } from "../../chat-state/coming-chat.ts";
import { tellArchived } from "../../chat-state/tell-archived.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { noteTyping } from "../../hands/typing.ts";
import { holdHq } from "../../lib/hq-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { messageBox } from "./keyboard-home.ts";

/** Archives the chat on show; the toast says what became of it. */
export async function archiveSelected(): Promise<void> {
  const store = useChatStore.getState();
  const shown = shownChatKey(store);
  const chat = shown && rowOf(store, shown);
  if (!chat || chat.status === "archived" || chat.status === "deleted") return;

  // It may be a slip of the keys, and the rest of the message follows.
  if (messageBox.current?.matches(":focus:not(:placeholder-shown)")) noteTyping(true);
  const isSameHq = holdHq();
  const refusal = await store
    .archiveConversation(chat.id, "shortcut")
    .catch((error) => refusalFor(error));
  if (!isSameHq()) return;
  if (refusal) useUndoToastStore.getState().show(refusal.sentence);
  else tellArchived(chat);
}
