import type { ConversationKey } from "../conversation-keys.ts";
import { newestReply } from "../projection/replies.ts";
import type { ConversationEntries } from "./conversation-records.ts";
import type { ConversationRecords } from "./state.ts";

/** Nobody waits any more for the answers and stops of a run that is over, nor for why one failed. */
export function withCommandsEnded(
  records: ConversationRecords,
  key: ConversationKey,
  isOver: (runId: string) => boolean,
): ConversationEntries {
  const attempts = records.answerAttemptsByConversation[key];
  const commands = records.pendingLegacyCommandsByConversation[key];
  const issue = records.commandIssuesByConversation[key];
  const ended = Object.entries(attempts ?? {})
    .filter(([, { runId, state }]) => isOver(runId) && state === "pending")
    .map(([question, attempt]) => [question, { ...attempt, state: "ended" }]);
  const waiting = Object.entries(commands ?? {}).filter(([, { runId }]) => !isOver(runId));
  return {
    answerAttemptsByConversation:
      ended.length === 0 ? attempts : { ...attempts, ...Object.fromEntries(ended) },
    pendingLegacyCommandsByConversation:
      waiting.length === Object.keys(commands ?? {}).length
        ? commands
        : Object.fromEntries(waiting),
    commandIssuesByConversation: issue && isOver(issue.commandId) ? undefined : issue,
  };
}

/**
 * The HQ acknowledges no answer. A run that still stands at its question after the link was lost
 * never got the one that went out before, and would wait for good: the user may send it again.
 */
export function withLostAnswersRejected(
  { answerAttemptsByConversation, projections }: ConversationRecords,
  key: ConversationKey,
  before: ConversationEntries["answerAttemptsByConversation"],
): ConversationEntries {
  const attempts = answerAttemptsByConversation[key];
  const projection = projections[key];
  const run = projection?.conversation.activeTurnId;
  const reply = projection && newestReply(projection, ({ runId }) => runId === run);
  const last = reply?.content.events.at(-1);
  const lost = last?.type === "question" ? attempts?.[String(last.id)] : undefined;
  return lost?.state === "pending" && lost === before?.[lost.questionId]
    ? {
        answerAttemptsByConversation: {
          ...attempts,
          [lost.questionId]: { ...lost, state: "rejected" },
        },
      }
    : {};
}
