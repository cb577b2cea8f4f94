import { useCallback, useMemo } from "react";
import type { QuestionCardAnswers } from "../../../shared/chat-frames.ts";
import { failureKind } from "../../asking/ipc-error.ts";
import { isRefusal } from "../../chat-state/chat-errors.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { messagesInOrder } from "../../chat-state/projection/messages.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { formatQuestionAnswersText, SKIP_QUESTIONS_TEXT } from "../../chat-state/question-card.ts";
import { tellIfLeft } from "../../chat-state/tell-if-left.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { when } from "../../chat-state/when.ts";
import {
  type QuestionCardControls,
  questionCardSendErrorMessage,
  questionCardStates,
} from "../../transcript/questions/question-card-states.ts";
import { draftFor } from "../composer/conversation-drafts.ts";
import type { SelectedChat } from "../selected-chat.ts";

/** Answers go out as messages of the user; why one failed stands at the message box. */
export function useQuestionCards(
  { key, isLocked }: SelectedChat,
  projection: ConversationProjection,
): QuestionCardControls {
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a message of the user changes a card: words don't. A queued one has its place before it is read
  const { stateFor } = useMemo(
    () => questionCardStates(messagesInOrder(projection)),
    [projection.timeline, projection.messages.size],
  );

  const send = useCallback(
    async (text: string, questionAnswers?: QuestionCardAnswers) => {
      const draft = draftFor(key);
      draft.setState({ failure: null });
      try {
        await useChatStore.getState().sendMessage(key, { text, questionAnswers });
      } catch (failure) {
        // The card itself tells what has become of the answers.
        if (failureKind(failure) === "superseded") return;
        console.error("[Chat] Failed to send question answers:", failure);
        const reason = questionCardSendErrorMessage(failure);
        draft.setState({ failure: reason });
        tellIfLeft(useChatStore.getState(), key, "Your answer", reason);
        if (isRefusal(failure)) return;
        // The link broke. Read anew, the chat shows what has become of the answers.
        await nextReading(key);
        draft.setState((now) => ({ failure: now.failure === reason ? null : now.failure }));
      }
    },
    [key],
  );

  return useMemo(
    () => ({
      stateFor,
      interactive: !isLocked,
      submit: (toolCallId, answers) =>
        void send(formatQuestionAnswersText(answers), { toolCallId, answers }),
      skip: () => void send(SKIP_QUESTIONS_TEXT),
    }),
    [stateFor, isLocked, send],
  );
}

function nextReading(key: ConversationKey): Promise<void> {
  const readings = () => useChatStore.getState().projectionEpochByConversation[key];
  const last = readings();
  return when(() => readings() !== last, useChatStore);
}
