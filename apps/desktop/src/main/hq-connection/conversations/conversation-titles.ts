import { type ConversationRef, UNTITLED } from "../../../shared/conversations.ts";
import { GatewayHttpError } from "../../lib/failures.ts";
import { clientFor } from "../active-hq/active-hq.ts";
import type { GatewayEndpoint } from "../active-hq/endpoint.ts";
import type { ConversationController } from "./conversation-controller.ts";

const RENAME_ATTEMPTS = 2;

/** Names a new conversation after its first message. */
export async function titleConversation(
  deps: { endpoint: GatewayEndpoint; conversations: ConversationController },
  conversation: ConversationRef & { readonly agentId: string },
  text: string,
): Promise<void> {
  const { title } = await clientFor(deps.endpoint).conversationTitle(conversation.agentId, text);
  if (title.trim()) await renameUntitled(deps.conversations, conversation, title.trim());
}

/** A name that the user gave meanwhile stays. */
async function renameUntitled(
  conversations: ConversationController,
  ref: ConversationRef,
  title: string,
): Promise<void> {
  for (let attempt = 1; attempt <= RENAME_ATTEMPTS; attempt += 1) {
    const conversation = await conversations.find(ref);
    if (conversation?.title !== UNTITLED) return;
    try {
      await conversations.patch(ref, conversation.revision, { title });
      return;
    } catch (error) {
      if (!(error instanceof GatewayHttpError) || error.apiError?.code !== "revision_conflict")
        throw error;
    }
  }
}
