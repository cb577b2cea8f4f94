import type { ConversationKey } from "./conversation-keys.ts";
import { hasPendingRunStop } from "./delivery.ts";
import { tellIfLeft } from "./tell-if-left.ts";
import { useChatStore } from "./use-chat-store.ts";
import { when } from "./when.ts";

/** Wherever the user goes, the chat stays open until the reply has ended: a lost stop goes out again. */
export async function stopReply(key: ConversationKey): Promise<void> {
  const { cancelMessage, openConversation, closeConversation } = useChatStore.getState();
  const isStopping = () =>
    hasPendingRunStop(useChatStore.getState().pendingLegacyCommandsByConversation[key]);
  /** Why the HQ can't be told any more. */
  const obstacle = () => {
    const { connectionIssue: issue } = useChatStore.getState();
    return issue?.retryable === false && issue.conversation.id === key ? issue.message : null;
  };
  cancelMessage(key);
  openConversation(key, "stop").catch(() => {});
  await when(() => !isStopping() || obstacle() !== null, useChatStore);
  const reason = isStopping() && obstacle();
  if (reason) tellIfLeft(useChatStore.getState(), key, "Stopping the reply", reason);
  closeConversation(key, "stop").catch(() => {});
}
