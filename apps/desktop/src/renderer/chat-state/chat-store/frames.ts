import type {
  AcceptedFrame,
  EventFrame,
  MobileSequencedFrame,
} from "../../../shared/chat-frames.ts";
import { seenChatKey } from "../coming-chat.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import { reconcileAccepted } from "../projection/accepted.ts";
import { applyFrames } from "../projection/frames.ts";
import type { ConversationProjection } from "../projection/model.ts";
import { applySubagentProgress } from "../projection/subagent-progress.ts";
import type { TurnTracker } from "../turn-tracker.ts";
import type { ChatContext } from "./context.ts";
import { type ConversationEntries, withEntries } from "./conversation-records.ts";
import { withCommandsEnded } from "./pending-commands.ts";
import { withoutIntent } from "./sending.ts";
import type { ChatActions, ChatState } from "./state.ts";
import { mirrorProjectionSummary } from "./summaries.ts";

/** Only the chat screen shows every word; for the other screens a frame apiece is wasted. */
const UNWATCHED_BATCH_MS = 100;

/**
 * What the HQ streams. The events of a reply come faster than the page can be drawn, so they wait
 * for its next frame and are applied together; every other frame applies them first, then itself.
 */
export function frames(context: ChatContext, turns: TurnTracker) {
  const { get, set, change, after, beforeNextFrame, inner } = context;
  let waiting: EventFrame[] = [];

  function flushFrames(): void {
    const conversations = Map.groupBy(waiting, ({ conversationId }) => conversationId);
    waiting = [];
    // What a re-read fails for, it tells by itself.
    for (const [id, events] of conversations) apply(id, events).catch(() => {});
  }

  /** Resolves when the frames are in the projection, after a re-read where they call for one. */
  async function apply(
    key: ConversationKey,
    frames: readonly MobileSequencedFrame[],
  ): Promise<void> {
    const before = get().projections[key];
    if (!before || !inner.isHeld(key)) return;
    const isSelected = get().selectedKey === key;
    refreshSubagentsAfter(key, frames, isSelected);

    const { state, needsBootstrap } = advance(get(), before, frames);
    if (state !== before) {
      const applied = frames.filter(
        ({ seq }) => seq > before.lastAppliedSeq && seq <= state.lastAppliedSeq,
      );
      inner.noteApplied(key, applied);
      for (const frame of applied) turns.frame(key, frame);
      set((current) => ({
        conversations: withRun(current, key, state),
        ...withEntries(current, key, {
          projections: state,
          ...commandsAfter(current, key, frames.at(-1)),
        }),
      }));
      // The next change of the chat needs its new revision, and the end of no run will tell it.
      if (!state.conversation.activeTurnId && applied.some(changesQueue)) {
        void inner.refreshSummary(key);
      }
    }
    const hasGap = (frames.at(-1)?.seq ?? 0) > state.lastAppliedSeq;
    if (needsBootstrap) {
      const read = () => inner.refreshProjection(key, { hasGap });
      await inner.readSurely(`messages of ${key}`, read);
    }
  }

  /** How sub-agents fare at a run's end is told in no frame; the run's summary comes as news anyway. */
  function refreshSubagentsAfter(
    key: ConversationKey,
    frames: readonly MobileSequencedFrame[],
    isSelected: boolean,
  ): void {
    const { subagents, refreshSubagents } = get();
    const mayHaveEnded = isSelected ? subagents.length > 0 : subagents.some(({ id }) => id === key);
    const isDue =
      (mayHaveEnded && frames.some(endsRun)) || (isSelected && frames.some(tellsOfSubagents));
    if (isDue) void refreshSubagents();
  }

  return {
    actions: {
      applyFrame(frame) {
        if (frame.type !== "event") {
          flushFrames();
          return apply(frame.conversationId, [frame]);
        }
        if (waiting.length === 0) {
          if (get().mainChatSurfaceActive) beforeNextFrame(flushFrames);
          else after(UNWATCHED_BATCH_MS, flushFrames);
        }
        waiting.push(frame);
        return Promise.resolve();
      },

      applySubagentProgress(frame) {
        flushFrames();
        const key = frame.conversationId;
        const before = get().projections[key];
        if (before) change(key, { projections: applySubagentProgress(before, frame) });
      },

      applyBrowserSession({ conversationId, state }) {
        change(conversationId, { browserSessions: state === "open" });
      },
    } satisfies Partial<ChatActions>,
    inner: { flushFrames },
  };
}

const changesQueue = ({ type }: MobileSequencedFrame): boolean =>
  type === "input_accepted" || type === "input_updated" || type === "input_removed";

const tellsOfSubagents = (frame: MobileSequencedFrame): boolean =>
  frame.type === "event"
    ? frame.event.type === "subagent_started" || frame.event.type === "subagent_finished"
    : frame.type === "accepted" && frame.origin === "notification";

const endsRun = ({ type }: MobileSequencedFrame): boolean => type === "done" || type === "error";

/** The turn that a message of this window began; what a sub-agent is told begins one of the HQ's. */
const sentAs = ({ runId, requestId = runId }: AcceptedFrame): string => requestId;

function advance(
  { ordinarySendIntentsByConversation }: ChatState,
  projection: ConversationProjection,
  frames: readonly MobileSequencedFrame[],
): { state: ConversationProjection; needsBootstrap: boolean } {
  const [first] = frames;
  if (first?.type === "accepted") {
    const intents = ordinarySendIntentsByConversation[projection.conversation.id];
    return reconcileAccepted(projection, first, intents?.[sentAs(first)]);
  }
  const { state, gapAfter } = applyFrames(projection, frames);
  return { state, needsBootstrap: gapAfter !== null };
}

/** The list shows how a run stands, also where its conversation isn't on show. */
function withRun(
  state: ChatState,
  key: ConversationKey,
  { conversation, lastAppliedSeq }: ConversationProjection,
): ChatState["conversations"] {
  const { status, activeTurnId, revision } = conversation;
  const isSeen = seenChatKey(state) === key;
  return mirrorProjectionSummary(state.conversations, {
    id: key,
    status,
    activeTurnId,
    revision,
    // A row that falls behind has an end that nobody saw.
    ...(isSeen && { lastSeq: lastAppliedSeq }),
  });
}

/** Nothing waits any more for a run that the frame shows to be over. */
function commandsAfter(
  state: ChatState,
  key: ConversationKey,
  frame: MobileSequencedFrame | undefined,
): ConversationEntries {
  switch (frame?.type) {
    case "accepted":
      return {
        ...withCommandsEnded(state, key, (runId) => runId !== frame.runId),
        ordinarySendIntentsByConversation: withoutIntent(state, key, sentAs(frame)),
      };
    case "done":
    case "error":
      return {
        ...withCommandsEnded(state, key, (runId) => runId === frame.runId),
        ...(state.localTurnIds[key] === frame.runId && { localTurnIds: undefined }),
      };
    default:
      return {};
  }
}
