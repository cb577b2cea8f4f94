import type { ConversationRef } from "../../shared/conversations.ts";
import { draftKey } from "../hq-state/drafts.ts";
import type { ChatState, SubagentMessage } from "./chat-store/state.ts";
import { conversationKey, draftOwner, hqConversation, keyOrNull } from "./conversation-keys.ts";
import type { LiveSegment } from "./projection/model.ts";

type State = Pick<ChatState, "projections" | "subscribedConversations" | "subagentUi">;

/**
 * A running reply of a sub-agent as its open conversation has it. The transcript's own copy is read
 * while frames arrive, so it can lack words or hold them twice; the projection counts every frame.
 */
export function liveReplyOf(
  { projections, subscribedConversations }: State,
  subagentId: string,
  row: SubagentMessage,
): LiveSegment | undefined {
  const key = conversationKey(hqConversation(subagentId));
  if (row.status !== "streaming" || !(key in subscribedConversations)) return undefined;
  return projections[key]?.liveSegments.get(row.id);
}

/** Where the text to one of the selected conversation's sub-agents is kept. */
export const subagentDraft = (selected: ConversationRef | null, subagentId: string) =>
  [draftOwner(keyOrNull(selected)), `subagent ${subagentId}`] as const;

/** Where that text is kept once it has left, until the HQ has answered or it is changed. */
export function subagentSent(selected: ConversationRef | null, subagentId: string): string {
  const [owner, field] = subagentDraft(selected, subagentId);
  return draftKey(owner, `${field} as sent`);
}

/** The last thing that a sub-agent asked in its latest reply. */
export function openQuestionOf(state: State, subagentId: string): string | undefined {
  const row = state.subagentUi[subagentId]?.transcript?.findLast(
    ({ role }) => role === "assistant",
  );
  if (row?.content.type !== "assistant") return undefined;
  const { events } = liveReplyOf(state, subagentId, row) ?? row.content;
  const question = events.findLast(({ type }) => type === "question")?.question;
  return typeof question === "string" && question !== "" ? question : undefined;
}
