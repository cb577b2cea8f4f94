import type { ConversationMessage, MessageStatus } from "../../../shared/conversations.ts";
import { withEntry } from "./hot-map.ts";
import { isReply } from "./identity.ts";
import type { ConversationProjection, LiveSegment, SegmentStatus } from "./model.ts";

export const createLiveSegment = (
  assistantMessageId: string,
  runId: string,
  segmentTurnId: string,
): LiveSegment => ({ assistantMessageId, runId, segmentTurnId, events: [], status: "streaming" });

export const assistantSegmentFromMessage = (message: ConversationMessage): LiveSegment => ({
  assistantMessageId: message.id,
  runId: message.runId,
  segmentTurnId: message.turnId,
  events: message.content.type === "assistant" ? message.content.events : [],
  status: assistantStatus(message.status),
});

const assistantStatus = (status: MessageStatus): SegmentStatus =>
  status === "accepted" ? "streaming" : status;

/** A reply and, once the HQ has stored it, its message always tell the same. */
export function withSegment(
  projection: ConversationProjection,
  segment: LiveSegment,
): ConversationProjection {
  const { assistantMessageId: id, events, status } = segment;
  const message = projection.messages.get(id);
  return {
    ...projection,
    liveSegments: withEntry(projection.liveSegments, id, segment),
    ...(message &&
      isReply(message) && {
        messages: withEntry(projection.messages, id, {
          ...message,
          status,
          content: { type: "assistant", events },
        }),
      }),
  };
}

/** Nothing more is added to what a run has said so far. */
export const withPartsEnded = (
  projection: ConversationProjection,
  ofRun: string,
): ConversationProjection =>
  [...projection.liveSegments.values()]
    .filter(({ runId, status }) => runId === ofRun && status === "streaming")
    .reduce(
      (state, segment) => withSegment(state, { ...segment, status: "completed" }),
      projection,
    );
