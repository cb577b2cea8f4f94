import { type ConversationKey, refOf } from "../conversation-keys.ts";
import type { ChatContext } from "./context.ts";
import type { ChatActions, OneWayCommand } from "./state.ts";
import { rowOf, summaryOf } from "./summaries.ts";
import { isWritable, READ_ONLY } from "./writable.ts";

/** Stops and answers: the HQ doesn't acknowledge them, only a refusal comes back. */
export function oneWay({ chat, get, change, randomId, track, inner }: ChatContext) {
  const activeTurnOf = (key: ConversationKey) => summaryOf(get(), key)?.activeTurnId ?? null;

  /** Remembers a command for the case that it is refused; the token names this very dispatch. */
  function remember(key: ConversationKey, command: OneWayCommand): string {
    const token = randomId();
    change(key, ({ pendingLegacyCommandsByConversation: pending }) => ({
      pendingLegacyCommandsByConversation: { ...pending[key], [token]: command },
    }));
    return token;
  }

  return {
    cancelMessage(key) {
      const turnId = activeTurnOf(key) ?? get().localTurnIds[key];
      if (turnId === undefined) return;
      const token = remember(key, { runId: turnId, kind: "cancel" });
      void inner.onceOpen(key, () => chat.chatCancel(refOf(key), turnId, token));
      track("turn_stopped");
    },

    cancelStep(key) {
      const turnId = activeTurnOf(key);
      // The command names no step: sent later, it would stop another one.
      if (turnId === null || !(key in get().subscribedConversations)) return false;
      chat.chatCancelStep(refOf(key), turnId);
      return true;
    },

    answerQuestion(key, questionId, answer) {
      const row = rowOf(get(), key);
      if (!row || !isWritable(row, get().gatewayOnline)) throw new Error(READ_ONLY);
      const runId = activeTurnOf(key) ?? get().localTurnIds[key];
      if (runId === undefined) throw new Error("Conversation does not have an active turn");
      // Why the last try failed is no news any more.
      if (get().commandIssuesByConversation[key]?.kind === "answer") get().clearCommandIssue(key);
      const token = remember(key, { runId, kind: "answer", questionId });
      change(key, ({ answerAttemptsByConversation: attempts }) => ({
        answerAttemptsByConversation: {
          ...attempts[key],
          [questionId]: { runId, questionId, answer, state: "pending" },
        },
      }));
      void inner.onceOpen(key, () =>
        chat.chatAnswerQuestion(refOf(key), runId, questionId, answer, token),
      );
      track("question_answered");
    },

    clearCommandIssue(key) {
      change(key, { commandIssuesByConversation: undefined });
    },
  } satisfies Partial<ChatActions>;
}
