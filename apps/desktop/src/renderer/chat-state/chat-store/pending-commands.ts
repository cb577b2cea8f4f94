import type { ConversationKey } from "../conversation-keys.ts";
import type { ChatState } from "./state.ts";

type PendingCommands = Pick<
  ChatState,
  "answerAttemptsByConversation" | "pendingLegacyCommandsByConversation"
>;

/** Nobody waits any more for the answers and stops of a run that is over. */
export function withCommandsEnded(
  { answerAttemptsByConversation, pendingLegacyCommandsByConversation }: PendingCommands,
  key: ConversationKey,
  isOver: (runId: string) => boolean,
): PendingCommands {
  const attempts = Object.entries(answerAttemptsByConversation[key] ?? {});
  const commands = Object.entries(pendingLegacyCommandsByConversation[key] ?? {});
  const ended = attempts.filter(([, { runId, state }]) => isOver(runId) && state !== "ended");
  const waiting = commands.filter(([, { runId }]) => !isOver(runId));
  return {
    answerAttemptsByConversation:
      ended.length === 0
        ? answerAttemptsByConversation
        : {
            ...answerAttemptsByConversation,
            [key]: {
              ...answerAttemptsByConversation[key],
              ...Object.fromEntries(
                ended.map(([question, attempt]) => [question, { ...attempt, state: "ended" }]),
              ),
            },
          },
    pendingLegacyCommandsByConversation:
      waiting.length === commands.length
        ? pendingLegacyCommandsByConversation
        : { ...pendingLegacyCommandsByConversation, [key]: Object.fromEntries(waiting) },
  };
}

/**
 * The HQ acknowledges no answer. A run that still stands at its question after the link was lost
 * never got one, and would wait for good: the user may send it again.
 */
export function withLostAnswersRejected(
  state: ChatState,
  key: ConversationKey,
): Partial<ChatState> {
  const { answerAttemptsByConversation: attempts, projections } = state;
  const projection = projections[key];
  const entry = projection?.timeline.findLast((entry) => entry.kind === "assistant_segment");
  const last = entry && projection?.liveSegments.get(entry.assistantMessageId)?.events.at(-1);
  const lost = last?.type === "question" ? attempts[key]?.[String(last.id)] : undefined;
  if (lost?.state !== "pending") return state;
  return {
    answerAttemptsByConversation: {
      ...attempts,
      [key]: { ...attempts[key], [lost.questionId]: { ...lost, state: "rejected" } },
    },
  };
}
