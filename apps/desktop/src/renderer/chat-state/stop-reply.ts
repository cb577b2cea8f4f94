import type { ConversationKey } from "./conversation-keys.ts";
import { hasPendingRunStop } from "./delivery.ts";
import { useChatStore } from "./use-chat-store.ts";
import { when } from "./when.ts";

/** Wherever the user goes, the chat stays open until the reply has ended: a lost stop goes out again. */
export async function stopReply(key: ConversationKey): Promise<void> {
  const { cancelMessage, openConversation, closeConversation } = useChatStore.getState();
  const isStopping = () =>
    hasPendingRunStop(useChatStore.getState().pendingLegacyCommandsByConversation[key]);
  cancelMessage(key);
  openConversation(key, "stop").catch(() => {});
  await when(() => !isStopping(), useChatStore);
  closeConversation(key, "stop").catch(() => {});
}
