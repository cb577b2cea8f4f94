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
