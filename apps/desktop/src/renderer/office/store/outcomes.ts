import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { newestReply, type Reply } from "../../chat-state/projection/replies.ts";
import { isNews } from "../../chat-state/quiet-reply.ts";
import type { Outcomes, RunOutcome } from "../model/model.ts";

/** How the latest run ended, or of those that are meant; one without news leaves what was told. */
export function outcomeOf(
  projection: ConversationProjection,
  isMeant?: (reply: Reply) => boolean,
): RunOutcome | undefined {
  const { id: conversationId, activeTurnId, updatedAt } = projection.conversation;
  const reply = newestReply(projection, isMeant);
  if (activeTurnId !== null || !reply || reply.status === "streaming") return undefined;
  if (!isNews(reply)) return undefined;
  return { conversationId, runId: reply.runId, outcome: reply.status, updatedAt };
}

export const withOutcomes = (outcomes: Outcomes, ended: readonly RunOutcome[]): Outcomes =>
  ended.length === 0
    ? outcomes
    : { ...outcomes, ...Object.fromEntries(ended.map((one) => [one.conversationId, one])) };
