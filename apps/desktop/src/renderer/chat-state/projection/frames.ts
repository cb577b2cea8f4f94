import type {
  DoneFrame,
  ErrorFrame,
  EventFrame,
  MobileAgentEvent,
  MobileSequencedFrame,
} from "../../../shared/chat-frames.ts";
import { reconcileAccepted } from "./accepted.ts";
import { applyItemFrame } from "./inputs.ts";
import type { ConversationProjection, ProjectedConversation } from "./model.ts";
import {
  newestReply,
  newReply,
  type Reply,
  withMessage,
  withPartsEnded,
  withReplyBegun,
} from "./replies.ts";

export interface Applied {
  /** The very same projection when the frames change nothing. */
  readonly state: ConversationProjection;
  /** The last frame before a gap; nothing after it is applied. */
  readonly gapAfter: number | null;
}

/** Applies frames in their order; the events of one reply are added to it together. */
export function applyFrames(
  projection: ConversationProjection,
  frames: readonly MobileSequencedFrame[],
): Applied {
  let state = projection;
  let words: EventFrame[] = [];
  const addWords = () => {
    state = appendEvents(state, words);
    words = [];
  };

  for (const frame of frames) {
    const lastSeq = words.at(-1)?.seq ?? state.lastAppliedSeq;
    if (frame.seq <= lastSeq) continue;
    if (frame.seq !== lastSeq + 1) {
      addWords();
      return { state, gapAfter: lastSeq };
    }
    if (frame.type !== "event" || frame.segmentTurnId !== words[0]?.segmentTurnId) addWords();
    if (frame.type === "event") words.push(frame);
    else state = { ...applyNext(state, frame), lastAppliedSeq: frame.seq };
  }
  addWords();
  return { state, gapAfter: null };
}

function applyNext(
  projection: ConversationProjection,
  frame: Exclude<MobileSequencedFrame, EventFrame>,
): ConversationProjection {
  switch (frame.type) {
    case "accepted":
      return reconcileAccepted(projection, frame).state;
    case "done":
    case "error":
      return endRun(projection, frame);
    case "queue_paused":
    case "queue_resumed":
      return {
        ...projection,
        queuePaused: frame.queuePaused,
        queueRevision: frame.queueRevision,
      };
    default:
      return applyItemFrame(projection, frame);
  }
}

function appendEvents(
  projection: ConversationProjection,
  frames: readonly EventFrame[],
): ConversationProjection {
  const last = frames.at(-1);
  if (!last) return projection;
  const events = frames.map(({ event }) => event);
  return { ...extendReply(projection, last, events, "streaming"), lastAppliedSeq: last.seq };
}

function endRun(
  projection: ConversationProjection,
  frame: DoneFrame | ErrorFrame,
): ConversationProjection {
  const last = extendReply(projection, frame, closingEvents(frame), statusAfter(frame));
  const ended = withPartsEnded(last, frame.runId);
  const { conversation } = ended;
  // The end of another run says nothing about the one that is active now.
  if (conversation.activeTurnId !== frame.runId) return ended;
  const status: ProjectedConversation["status"] =
    frame.type === "done" && frame.outcome === "interrupted" ? "interrupted" : "idle";
  return { ...ended, conversation: { ...conversation, activeTurnId: null, status } };
}

const statusAfter = (frame: DoneFrame | ErrorFrame): Reply["status"] =>
  frame.type === "error" ? "failed" : frame.outcome;

const closingEvents = (frame: DoneFrame | ErrorFrame): MobileAgentEvent[] =>
  frame.type === "error"
    ? [
        {
          type: "error",
          error: frame.error,
          ...(frame.providerFailure && { providerFailure: frame.providerFailure }),
        },
      ]
    : [];

/** A reply that the HQ hasn't named yet is shown all the same, under an id of the page's own. */
function extendReply(
  projection: ConversationProjection,
  { runId, segmentTurnId: turnId }: EventFrame | DoneFrame | ErrorFrame,
  newEvents: readonly MobileAgentEvent[],
  status: Reply["status"],
): ConversationProjection {
  const known = newestReply(projection, (reply) => reply.turnId === turnId);
  const ids = { id: `optimistic-assistant:${turnId}`, runId, turnId };
  const reply = known ?? newReply(projection, ids);
  const { events } = reply.content;
  return withMessage(known ? projection : withReplyBegun(projection, ids), {
    ...reply,
    status,
    content: {
      type: "assistant",
      events: newEvents.length > 0 ? events.concat(newEvents) : events,
    },
  });
}
