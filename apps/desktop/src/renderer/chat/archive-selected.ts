import { archiveBlockReason } from "../chat-state/archive.ts";
import { refFor, sameConversation } from "../chat-state/conversation-keys.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { holdHq } from "../hq-state/hq-store.ts";
import { hasPendingWakeUp, useWorkStore } from "../hq-state/work-store.ts";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";

/** Archives the chat on show; the toast says what became of it. */
export async function archiveSelected(): Promise<void> {
  const { selectedConversationRef: ref, conversations, ...store } = useChatStore.getState();
  const chat = ref && conversations.find((summary) => sameConversation(summary, ref));
  if (!chat || chat.status === "archived" || chat.status === "deleted") return;

  const { show } = useUndoToastStore.getState();
  const isSameHq = holdHq();
  const refusal =
    archiveBlockReason(chat, {
      hasPendingWakeUp: hasPendingWakeUp(useWorkStore.getState(), chat),
    }) ?? (await store.archiveConversation(refFor(chat), "shortcut").catch(ipcErrorMessage));
  if (!isSameHq()) return;
  if (refusal) {
    show(refusal);
    return;
  }
  show(`Archived "${chat.title}".`, async () => {
    const failure = await store.restoreConversation(refFor(chat), "undo").catch(ipcErrorMessage);
    if (failure) show(failure);
  });
}
