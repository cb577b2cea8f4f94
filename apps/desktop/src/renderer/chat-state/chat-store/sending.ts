import type { AcceptedFrame } from "../../../shared/chat-frames.ts";
import type { ConversationRef } from "../../../shared/conversations.ts";
import { isEqual } from "../../lib/reuse.ts";
import type { TurnTracker } from "../../lib/turn-tracker.ts";
import { clampAttachmentCount, type Track } from "../../lib/usage.ts";
import { isGoalCommandRefusal, isRefusal } from "../chat-errors.ts";
import { type ConversationKey, conversationKey } from "../conversation-keys.ts";
import type { ConversationProjection } from "../projection/model.ts";
import { withOptimisticMessage, withoutOptimisticMessage } from "../projection/optimistic.ts";
import { acknowledge } from "./acknowledge.ts";
import type { ChatContext } from "./context.ts";
import type { ChatActions, SendIntent, SentMessage } from "./state.ts";
import { isIdle, queuePauseNotice, summaryOf } from "./summaries.ts";
import { noteRead } from "./unread.ts";
import { assertMutable } from "./writable.ts";

/** The ordinary message: shown at once, then confirmed or taken back as the HQ answers. */
export function sending(context: ChatContext, turns: TurnTracker) {
  const { chat, get, change, now, randomId, track, inner } = context;

  function begin(
    key: ConversationKey,
    projection: ConversationProjection,
    intent: SendIntent,
  ): void {
    const { turnId } = intent;
    change(key, (state) => ({
      projections: withOptimisticMessage(projection, intent),
      ordinarySendIntentsByConversation: withIntent(state, key, turnId, intent),
      localTurnIds: turnId,
    }));
    turns.started(key, turnId);
  }

  function takeBack(key: ConversationKey, turnId: string, isDecided: boolean): void {
    turns.failed(key, turnId);
    change(key, (state) => {
      const projection = state.projections[key];
      return {
        projections: projection && withoutOptimisticMessage(projection, turnId),
        // What broke on the way may have arrived all the same, and then its text is needed.
        ...(isDecided && {
          ordinarySendIntentsByConversation: withIntent(state, key, turnId, undefined),
        }),
        ...(state.localTurnIds[key] === turnId && { localTurnIds: undefined }),
      };
    });
  }

  /** The HQ has the message; `left` is what has to be known of one that has no place yet. */
  function confirm(ref: ConversationRef, frame: AcceptedFrame, left: SendIntent | undefined): void {
    const key = conversationKey(ref);
    const turnId = frame.runId;
    if (!left && isPast(get().projections[key], frame)) {
      takeBack(key, turnId, true);
      return;
    }
    change(key, (state) => {
      const chat = summaryOf(state, ref);
      // The news of its end could not settle it as long as this answer was missing.
      const isOver = chat && isIdle(chat) && chat.revision >= frame.revision;
      return {
        ordinarySendIntentsByConversation: withIntent(state, key, turnId, left),
        ...(isOver && state.localTurnIds[key] === turnId && { localTurnIds: undefined }),
      };
    });
  }

  return {
    async sendMessage(ref, text, images, givenTurnId, questionAnswers, retryOf) {
      assertMutable(get(), ref);
      const key = conversationKey(ref);
      const projection = get().projections[key];
      if (!projection) throw new Error("Conversation projection is unavailable");
      const notice = queuePauseNotice(projection);
      if (notice) throw new Error(notice);

      const message = {
        text,
        ...(images?.length && { images }),
        ...(questionAnswers && { questionAnswers }),
        ...(retryOf && { retryOf }),
      };
      const intents = get().ordinarySendIntentsByConversation[key];
      const turnId = givenTurnId ?? lostTurnOf(message, intents, projection) ?? randomId();
      const intent = { ...message, turnId, submittedAt: new Date(now()).toISOString() };
      const isOpen = inner.whileOpen(key);
      noteRead(context, ref);
      begin(key, projection, intent);

      let frame: AcceptedFrame;
      try {
        frame = await inner.onceOpen(ref, () =>
          chat.chatSend(ref, turnId, text, images, questionAnswers, retryOf),
        );
      } catch (error) {
        inner.handleApiError(error);
        takeBack(key, turnId, isRefusal(error));
        if (isGoalCommandRefusal(error)) return;
        throw error;
      }
      trackSent(track, images?.length);
      if (questionAnswers) track("question_answered");
      const isPlaced = await acknowledge(context, ref, isOpen, frame);
      confirm(ref, frame, isPlaced ? undefined : { ...intent, acceptedByHq: true });
    },
  } satisfies Partial<ChatActions>;
}

/**
 * The turn of an earlier try that broke on the way. It may have arrived all the same: as the very same
 * command it can't do so twice.
 */
const lostTurnOf = (
  message: SentMessage,
  intents: Readonly<Record<string, SendIntent>> = {},
  { identityBridges }: ConversationProjection,
): string | undefined =>
  Object.values(intents).find(
    ({ turnId, submittedAt: _, acceptedByHq, ...sent }) =>
      !acceptedByHq && isEqual(sent, message) && !identityBridges.userMessageIdByRunId.has(turnId),
  )?.turnId;

/** Of a message that was sent again or read meanwhile, the run may have ended before its answer comes. */
const isPast = (projection: ConversationProjection | undefined, { seq, runId }: AcceptedFrame) =>
  projection !== undefined &&
  projection.lastAppliedSeq >= seq &&
  projection.conversation.activeTurnId !== runId;

export const trackSent = (track: Track, imageCount: number | undefined): void =>
  track("message_sent", { input: "text", attachment_count: clampAttachmentCount(imageCount) });

function withIntent(
  { ordinarySendIntentsByConversation: intents }: ReturnType<ChatContext["get"]>,
  key: ConversationKey,
  turnId: string,
  intent: SendIntent | undefined,
) {
  const { [turnId]: _, ...others } = intents[key] ?? {};
  return intent ? { ...others, [turnId]: intent } : others;
}
