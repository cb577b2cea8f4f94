import type { MessageStatus } from "../../../shared/conversations.ts";
import { withEntry } from "./hot-map.ts";
import type { ReplyMessage } from "./identity.ts";
import type {
  AssistantSegmentEntry,
  ConversationProjection,
  LiveSegment,
  SegmentStatus,
} from "./model.ts";
import { assistantTimelineEntry, upsertAssistantTimeline } from "./timeline.ts";

export const createLiveSegment = (
  assistantMessageId: string,
  runId: string,
  segmentTurnId: string,
): LiveSegment => ({ assistantMessageId, runId, segmentTurnId, events: [], status: "streaming" });

export const assistantSegmentFromMessage = (message: ReplyMessage): LiveSegment => ({
  assistantMessageId: message.id,
  runId: message.runId,
  segmentTurnId: message.turnId,
  events: message.content.events,
  status: assistantStatus(message.status),
});

const assistantStatus = (status: MessageStatus): SegmentStatus =>
  status === "accepted" ? "streaming" : status;

/** The last reply that the transcript shows, or the last one that is meant. */
export function newestSegment(
  { timeline, liveSegments }: ConversationProjection,
  isMeant: (reply: LiveSegment) => boolean = () => true,
): LiveSegment | undefined {
  for (let place = timeline.length - 1; place >= 0; place -= 1) {
    const entry = timeline[place];
    const reply = entry?.kind === "assistant_segment" && liveSegments.get(entry.assistantMessageId);
    if (reply && isMeant(reply)) return reply;
  }
  return undefined;
}

/** A reply begins, or is announced again; it stands under the message that it answers. */
export function withReplyBegun(
  projection: ConversationProjection,
  { assistantMessageId: id, runId, segmentTurnId }: Omit<AssistantSegmentEntry, "kind">,
  userMessageId?: string,
): ConversationProjection {
  const entry = assistantTimelineEntry(id, runId, segmentTurnId);
  const timeline = upsertAssistantTimeline(projection.timeline, entry, userMessageId);
  const segment = projection.liveSegments.get(id) ?? createLiveSegment(id, runId, segmentTurnId);
  return withSegment({ ...projection, timeline }, segment);
}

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
    ...(message && {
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
