import { useEffect, useMemo, useRef } from "react";
import { hasPendingRunStop } from "../../chat-state/delivery.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { withoutOptimisticMessage } from "../../chat-state/projection/optimistic.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useHqCapability } from "../../hq-state/use-hq-capability.ts";
import { HeldActionsContext, useHeldActions } from "../../integrations/held-actions.ts";
import { ChatHistory } from "../../transcript/chat-history.tsx";
import type { RecoveryControls, TranscriptControls } from "../../transcript/controls.ts";
import { ConversationTimeline } from "../../transcript/conversation-timeline.tsx";
import { CHAT_COLUMN_CLASS } from "../../ui/chat-column.ts";
import { useHeldMessages } from "../outbox/held-messages.ts";
import { MessagesOnTheirWay } from "../outbox/messages-on-their-way.tsx";
import { isBack, outgoing, useOutgoing } from "../outbox/outbox.ts";
import { END_CLASS, FOLLOWED_CLASS, useFollowEnd } from "../scrolling/use-follow-end.ts";
import type { SelectedChat } from "../selected-chat.ts";
import { NewChat } from "./new-chat.tsx";
import { useQuestionCards } from "./use-question-cards.ts";

interface OpenTranscriptProps {
  chat: SelectedChat;
  recovery: RecoveryControls;
  projection: ConversationProjection;
}

export function OpenTranscript({ chat, projection, recovery }: OpenTranscriptProps) {
  const { key, isEditable, activeTurnId } = chat;
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const follower = useFollowEnd(scroller, content, projection);
  const isOnline = useChatStore((state) => state.gatewayOnline);
  const questionCards = useQuestionCards(chat, projection);
  const answerAttempts = useChatStore((state) => state.answerAttemptsByConversation[key]);
  const canStopStep = useCanStopStep(chat);
  const lastSent = useOutgoing(key).findLast((message) => !isBack(message))?.sentAt ?? 0;
  const followed = useRef(0);
  const withoutHeld = useHeldMessages(key).reduce(
    (shown, { command }) => (command ? withoutOptimisticMessage(shown, command.inputId) : shown),
    projection,
  );
  const isUnwritten =
    projection.timeline.length === 0 && projection.nextCursor === null && !lastSent;

  // A message that the user writes leads to the end, where its answer comes: at once, and not once more
  // when it leaves after a wait.
  const ownTurn = useChatStore((state) => state.localTurnIds[key]);
  useEffect(() => {
    if (lastSent > followed.current) follower.current?.follow(true);
    followed.current = Math.max(lastSent, followed.current);
  }, [lastSent, follower]);
  useEffect(() => {
    const isLeaving = outgoing(key).some(({ command }) => command?.inputId === ownTurn);
    if (ownTurn && !isLeaving) follower.current?.follow(true);
  }, [key, ownTurn, follower]);

  const canAnswer = isEditable && Boolean(activeTurnId);
  const controls = useMemo((): TranscriptControls => {
    const answer = (questionId: string, text: string) => {
      try {
        useChatStore.getState().answerQuestion(key, questionId, text);
      } catch (failure) {
        console.error("[Chat] Failed to answer question:", failure);
      }
    };
    const stopStep = () => useChatStore.getState().cancelStep(key);
    return {
      ...recovery,
      questionCards,
      answerAttempts,
      onAnswerQuestion: canAnswer ? answer : undefined,
      onStopStep: canStopStep ? stopStep : undefined,
    };
  }, [key, recovery, questionCards, answerAttempts, canAnswer, canStopStep]);

  const heldActions = useHeldActions(key);

  return (
    <section
      ref={scroller}
      aria-label="Conversation"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard
      tabIndex={0}
      // Opaque and a layer of its own, it is moved as it is when it scrolls. In a very low window, as at
      // a large zoom, it makes room for the message box. The rows ask for its own width (`@container`):
      // with such a box around the text that grows, the browser would lose a reader's line.
      className={`${FOLLOWED_CLASS} @container isolate min-h-[min(4rem,100vh-17rem)] flex-1 bg-canvas [scrollbar-gutter:stable_both-edges] focus-visible:-outline-offset-2`}
    >
      {/* It lies below the focus ring, which what glides would otherwise cover. */}
      <div className="relative -z-1 flex flex-col">
        {/* What glides is opaque and as wide as the chat: text that stood out of it, as the numbers
            of a long list do, would be kept apart by the browser line by line. */}
        <div
          ref={content}
          className="wrap-anywhere flex flex-1 flex-col bg-canvas px-4 will-change-[translate]"
        >
          <div className={`${CHAT_COLUMN_CLASS} flex flex-1 flex-col pb-6`}>
            {isUnwritten ? (
              <NewChat chat={chat} />
            ) : (
              <ChatHistory
                nextCursor={projection.nextCursor}
                online={isOnline}
                onLoadOlder={() => useChatStore.getState().loadOlderMessages(key)}
                onLoadStart={() => follower.current?.follow(false)}
              >
                <HeldActionsContext value={heldActions}>
                  <ConversationTimeline
                    projection={withoutHeld}
                    scrollContainerRef={scroller}
                    controls={controls}
                  />
                  <MessagesOnTheirWay conversationKey={key} projection={projection} />
                </HeldActionsContext>
              </ChatHistory>
            )}
          </div>
        </div>
        <div className={END_CLASS} />
      </div>
    </section>
  );
}

/** Not once the whole reply is on its way to being stopped. */
function useCanStopStep({ key }: SelectedChat): boolean {
  const isSupported = useHqCapability("cancel-step-v1");
  const isStopping = useChatStore((state) =>
    hasPendingRunStop(state.pendingLegacyCommandsByConversation[key]),
  );
  return isSupported && !isStopping;
}
