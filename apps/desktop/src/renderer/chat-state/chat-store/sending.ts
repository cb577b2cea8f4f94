import type { AcceptedFrame } from "../../../shared/chat-frames.ts";
import { isEqual } from "../../lib/reuse.ts";
import { clampAttachmentCount, type Track } from "../../lib/usage.ts";
import { withoutKey } from "../../lib/without.ts";
import { changesSaved } from "../changes-saved.ts";
import { isGoalCommandRefusal, isRefusal } from "../chat-errors.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
import { withOptimisticMessage, withoutOptimisticMessage } from "../projection/optimistic.ts";
import type { TurnTracker } from "../turn-tracker.ts";
import { acknowledge } from "./acknowledge.ts";
import type { ChatContext } from "./context.ts";
import type { ConversationEntries } from "./conversation-records.ts";
import type { ChatActions, ChatState, SendIntent, SentMessage } from "./state.ts";
import { isIdle, queuePauseNotice, summaryOf } from "./summaries.ts";
import { noteRead } from "./unread.ts";
import { assertMutable } from "./writable.ts";

/** The ordinary message: shown at once, then confirmed or taken back as the HQ answers. */
export function sending(context: ChatContext, turns: TurnTracker) {
  const { chat, get, change, now, randomId, track, inner } = context;

  function takeBack(key: ConversationKey, turnId: string, isDecided: boolean): void {
    turns.failed(key, turnId);
    change(key, (state) => ({
      ...withMessageTakenBack(state, key, turnId),
      // What broke on the way may have arrived all the same, and then its text is needed.
      ...(!isDecided && {
        ordinarySendIntentsByConversation: state.ordinarySendIntentsByConversation[key],
      }),
      ...(state.localTurnIds[key] === turnId && { localTurnIds: undefined }),
    }));
  }

  /** The HQ has the message; `left` is what has to be known of one that has no place yet. */
  function confirm(key: ConversationKey, frame: AcceptedFrame, left: SendIntent | undefined): void {
    const turnId = frame.runId;
    change(key, (state) => {
      const chat = summaryOf(state, key);
      // The news of its end could not settle it as long as this answer was missing.
      const isOver = chat && isIdle(chat) && chat.revision >= frame.revision;
      return {
        ordinarySendIntentsByConversation: left
          ? withIntent(state, key, left)
          : withoutIntent(state, key, turnId),
        ...(isOver && state.localTurnIds[key] === turnId && { localTurnIds: undefined }),
      };
    });
  }

  return {
    async sendMessage(key, message, givenTurnId) {
      const projection = get().projections[key];
      // Sent again, it turns out to have arrived.
      if (givenTurnId && projection?.firstMessageIds.has(givenTurnId)) return;
      // Whether a message that waits in the outbox may go, and what became of it, the HQ knows best.
      if (!givenTurnId) assertMutable(get(), key);
      if (!projection) throw new Error("Conversation projection is unavailable");
      const notice = queuePauseNotice(projection);
      if (notice) throw new Error(notice);

      const { text, images, questionAnswers, retryOf } = message;
      const intents = get().ordinarySendIntentsByConversation[key];
      const turnId = givenTurnId ?? lostTurnOf(message, intents) ?? randomId();
      const intent = { ...message, turnId, submittedAt: new Date(now()).toISOString() };
      const isOpen = inner.whileOpen(key);
      noteRead(context, key);
      change(key, (state) => ({ ...withMessageShown(state, key, intent), localTurnIds: turnId }));
      turns.started(key, turnId);

      let frame: AcceptedFrame;
      try {
        if (!givenTurnId) await changesSaved(get(), key);
        frame = await inner.onceOpen(key, () =>
          chat.chatSend(refOf(key), turnId, text, images, questionAnswers, retryOf),
        );
      } catch (error) {
        inner.handleApiError(error);
        takeBack(key, turnId, isRefusal(error));
        if (isGoalCommandRefusal(error)) return;
        throw error;
      }
      trackSent(track, images?.length);
      if (questionAnswers) track("question_answered");
      const isPlaced = await acknowledge(context, key, isOpen, frame);
      confirm(key, frame, isPlaced ? undefined : { ...intent, acceptedByHq: true });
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
): string | undefined =>
  Object.values(intents).find(
    ({ turnId: _, submittedAt: __, acceptedByHq, ...sent }) =>
      !acceptedByHq && isEqual(sent, message),
  )?.turnId;

export const trackSent = (track: Track, imageCount: number | undefined): void =>
  track("message_sent", { input: "text", attachment_count: clampAttachmentCount(imageCount) });

/** A message is on show before the HQ has it. */
export function withMessageShown(
  state: ChatState,
  key: ConversationKey,
  intent: SendIntent,
): ConversationEntries {
  const projection = state.projections[key];
  return {
    projections: projection && withOptimisticMessage(projection, intent),
    ordinarySendIntentsByConversation: withIntent(state, key, intent),
  };
}

export function withMessageTakenBack(
  state: ChatState,
  key: ConversationKey,
  turnId: string,
): ConversationEntries {
  const projection = state.projections[key];
  return {
    projections: projection && withoutOptimisticMessage(projection, turnId),
    ordinarySendIntentsByConversation: withoutIntent(state, key, turnId),
  };
}

const withIntent = (
  { ordinarySendIntentsByConversation: intents }: ChatState,
  key: ConversationKey,
  intent: SendIntent,
) => ({ ...intents[key], [intent.turnId]: intent });

export const withoutIntent = (
  { ordinarySendIntentsByConversation: intents }: ChatState,
  key: ConversationKey,
  turnId: string,
) => intents[key] && withoutKey(intents[key], turnId);
