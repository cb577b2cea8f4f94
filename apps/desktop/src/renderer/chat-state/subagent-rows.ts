import type { ConversationRef } from "../../shared/conversations.ts";
import type { ChatState } from "./chat-store/state.ts";
import {
  type ConversationKey,
  conversationKey,
  draftOwner,
  hqConversation,
  keyOrNull,
} from "./conversation-keys.ts";
import { newestSegment } from "./projection/segments.ts";

/** A sub-agent's id is that of its own conversation too. */
export const subagentKey = (subagentId: string): ConversationKey =>
  conversationKey(hqConversation(subagentId));

/** Where the text to one of the selected conversation's sub-agents is kept. */
export const subagentDraft = (selected: ConversationRef | null, subagentId: string) =>
  [draftOwner(keyOrNull(selected)), `subagent ${subagentId}`] as const;

/** The last thing that a sub-agent asked in its latest reply. */
export function openQuestionOf(
  { projections }: Pick<ChatState, "projections">,
  subagentId: string,
): string | undefined {
  const projection = projections[subagentKey(subagentId)];
  const reply = projection && newestSegment(projection);
  const question = reply?.events.findLast(({ type }) => type === "question")?.question;
  return typeof question === "string" && question !== "" ? question : undefined;
}
