import type { ConversationRef } from "../../../shared/conversations.ts";
import { conversationKey } from "../conversation-keys.ts";
import type { ChatContext } from "./context.ts";
import type { ChatActions, LegacyCommand } from "./state.ts";
import { rowOf, summaryOf } from "./summaries.ts";
import { isReachable, READ_ONLY } from "./writable.ts";

/** Stops and answers: the HQ doesn't acknowledge them, only a refusal comes back. */
export function oneWay({ chat, get, change, randomId, track, inner }: ChatContext) {
  const activeTurnOf = (ref: ConversationRef) => summaryOf(get(), ref)?.activeTurnId ?? null;

  /** Remembers a command for the case that it is refused; the token names this very dispatch. */
  function remember(ref: ConversationRef, command: LegacyCommand): string {
    const key = conversationKey(ref);
    const token = randomId();
    change(key, ({ pendingLegacyCommandsByConversation: pending }) => ({
      pendingLegacyCommandsByConversation: { ...pending[key], [token]: command },
    }));
    return token;
  }

  return {
    cancelMessage(ref) {
      const turnId = activeTurnOf(ref) ?? get().localTurnIds[conversationKey(ref)];
      if (turnId === undefined) return;
      const token = remember(ref, { runId: turnId, kind: "cancel" });
      void inner.onceOpen(ref, () => chat.chatCancel(ref, turnId, token));
      track("turn_stopped");
    },

    cancelStep(ref) {
      const turnId = activeTurnOf(ref);
      if (turnId === null) return false;
      void inner.onceOpen(ref, () => chat.chatCancelStep(ref, turnId));
      return true;
    },

    answerQuestion(ref, questionId, answer) {
      const row = rowOf(get(), ref);
      if (!row || !isReachable(row, get().gatewayOnline)) throw new Error(READ_ONLY);
      const key = conversationKey(ref);
      const runId = activeTurnOf(ref) ?? get().localTurnIds[key];
      if (runId === undefined) throw new Error("Conversation does not have an active turn");
      // Why the last try failed is no news any more.
      if (get().commandIssuesByConversation[key]?.kind === "answer") get().clearCommandIssue(ref);
      const token = remember(ref, { runId, kind: "answer", questionId });
      change(key, ({ answerAttemptsByConversation: attempts }) => ({
        answerAttemptsByConversation: {
          ...attempts[key],
          [questionId]: { runId, questionId, answer, state: "pending" },
        },
      }));
      void inner.onceOpen(ref, () =>
        chat.chatAnswerQuestion(ref, runId, questionId, answer, token),
      );
      track("question_answered");
    },

    clearCommandIssue(ref) {
      change(conversationKey(ref), { commandIssuesByConversation: undefined });
    },
  } satisfies Partial<ChatActions>;
}
