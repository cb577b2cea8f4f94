import type { ChatState } from "./chat-store/state.ts";
import { type ConversationKey, draftOwner } from "./conversation-keys.ts";
import { newestReply } from "./projection/replies.ts";

/** Where the text to one of the selected conversation's sub-agents is kept. */
export const subagentDraft = (selected: ConversationKey | null, subagentId: string) =>
  [draftOwner(selected), `subagent ${subagentId}`] as const;

/** The field keeps a message until it has arrived: what stands behind it is the next one. */
export function writtenBehind(message: string | null, draft: string): string {
  const written = draft.trimStart();
  return message && written.startsWith(message)
    ? written.slice(message.length).trimStart()
    : written;
}

/** The last thing that a sub-agent asked in its latest reply. Its id is that of its own chat too. */
export function openQuestionOf(
  { projections }: Pick<ChatState, "projections">,
  subagentId: string,
): string | undefined {
  const projection = projections[subagentId];
  const reply = projection && newestReply(projection);
  const question = reply?.content.events.findLast(({ type }) => type === "question")?.question;
  return typeof question === "string" && question !== "" ? question : undefined;
}
