import { type ConversationRef, UNTITLED } from "../../../shared/conversations.ts";
import { pathSegment } from "../../lib/path-segment.ts";
import type { GatewayEndpoint } from "../active-hq/endpoint.ts";
import { conversationTitle } from "../management/answers/conversations.ts";
import { hqFetch, hqJson } from "../management/hq-fetch.ts";
import { hqHeaders } from "../management/hq-headers.ts";
import { isGatewayHttpError } from "../management/management-errors.ts";
import type { ConversationController } from "./conversation-controller.ts";

const TITLE_TIMEOUT_MS = 30_000;
const RENAME_ATTEMPTS = 2;

/** Names a new conversation after its first message; without a title it keeps the placeholder. */
export async function titleConversation(
  deps: { endpoint: GatewayEndpoint; conversations: ConversationController },
  conversation: ConversationRef & { readonly agentId: string },
  text: string,
): Promise<void> {
  const title = await requestTitle(deps.endpoint, conversation.agentId, text);
  if (title) await renameUntitled(deps.conversations, conversation, title);
}

async function requestTitle(
  { managementBaseUrl, managementToken, headers, assertHqThere }: GatewayEndpoint,
  agentId: string,
  text: string,
): Promise<string | undefined> {
  const url = `${managementBaseUrl}/agents/${pathSegment(agentId)}/conversation-title`;
  await assertHqThere?.();
  const answer = await hqFetch(url, {
    method: "POST",
    headers: { ...hqHeaders(managementToken, headers), "Content-Type": "application/json" },
    body: JSON.stringify({ text }),
    signal: AbortSignal.timeout(TITLE_TIMEOUT_MS),
  });
  if (answer.ok) return (await hqJson(answer, "conversationTitle", conversationTitle)).title.trim();
  await answer.body?.cancel();
  return undefined;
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
      if (!isGatewayHttpError(error) || error.apiError?.code !== "revision_conflict") throw error;
    }
  }
}
