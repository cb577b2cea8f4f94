import { type RefObject, useEffect } from "react";
import type { QuestionCardAnswers } from "../../../shared/chat-frames.ts";
import { useWrite } from "../../asking/use-write.ts";
import { isIdle, summaryOf } from "../../chat-state/chat-store/summaries.ts";
import { messagesInOrder } from "../../chat-state/projection/messages.ts";
import { formatQuestionAnswersText, SKIP_QUESTIONS_TEXT } from "../../chat-state/question-card.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";
import { QuestionCard } from "../../transcript/questions/question-card.tsx";
import {
  findQuestionCard,
  PENDING,
  questionCardSendErrorMessage,
} from "../../transcript/questions/question-card-states.ts";
import { FailureLine } from "../../ui/failure-line.tsx";

interface NeedsYouQuestionProps {
  itemId: string;
  conversationId: string;
  toolCallId: string;
  /** The inbox's card around it. */
  card: RefObject<HTMLElement | null>;
  isNear: boolean;
  onAvailable: (isAvailable: boolean) => void;
}

/** An agent's question outside its chat, which is held open for the answer while it is near. */
export function NeedsYouQuestion(props: NeedsYouQuestionProps) {
  const { itemId, conversationId, toolCallId, card, isNear, onAvailable } = props;
  const projection = useChatStore(({ projections }) => projections[conversationId]);
  const found = projection ? findQuestionCard(messagesInOrder(projection), toolCallId) : null;
  // As in the chat, the answer waits until nothing runs there.
  const isBusy = useChatStore((state) => {
    const summary = summaryOf(state, conversationId);
    return summary !== undefined && !isIdle(summary);
  });
  const {
    busy: isSending,
    failure: error,
    run,
  } = useWrite(["Your answer", "sent"], questionCardSendErrorMessage);
  useFocusAfter(isSending, card);

  // An answer on its way needs the connection, wherever the user has scrolled.
  const isOpen = isNear || isSending;
  useEffect(() => {
    if (!isOpen) return;
    const { openConversation, closeConversation } = useChatStore.getState();
    const owner = `needs-you:${itemId}` as const;
    openConversation(conversationId, owner).catch(() => {});
    return () => void closeConversation(conversationId, owner).catch(() => {});
  }, [conversationId, itemId, isOpen]);

  const isAvailable = found !== null;
  useEffect(() => onAvailable(isAvailable), [onAvailable, isAvailable]);

  const send = (text: string, questionAnswers?: QuestionCardAnswers) =>
    run(async () => {
      await useChatStore.getState().sendMessage(conversationId, { text, questionAnswers });
      useNeedsYouStore.getState().resolve(itemId);
    });

  if (!found) return <p className="text-ink-muted">Open the chat to answer.</p>;
  const isSettled = found.state.kind !== "pending";
  return (
    <>
      <QuestionCard
        questions={found.questions}
        // Answered elsewhere, it goes in a moment. What was typed then waits at the card in the chat.
        state={isSending ? found.state : PENDING}
        conversation={conversationId}
        toolCallId={toolCallId}
        disabled={isSending || isBusy || isSettled}
        onSubmit={(answers) => send(formatQuestionAnswersText(answers), { toolCallId, answers })}
        onSkip={() => send(SKIP_QUESTIONS_TEXT)}
      />
      <FailureLine>{error}</FailureLine>
    </>
  );
}
