import type { PendingInput } from "../../../shared/chat-frames.ts";
import type { AssistantSegmentEntry, TimelineEntry } from "./model.ts";

type Timeline = readonly TimelineEntry[];

export const messageEntry = (messageId: string): TimelineEntry => ({ kind: "message", messageId });

export const assistantTimelineEntry = (
  assistantMessageId: string,
  runId: string,
  segmentTurnId: string,
): AssistantSegmentEntry => ({
  kind: "assistant_segment",
  assistantMessageId,
  runId,
  segmentTurnId,
});

export const inputTimelineEntry = ({ inputId, userMessageId }: PendingInput): TimelineEntry => ({
  kind: "input",
  inputId,
  ...(userMessageId !== undefined && { userMessageId }),
});

/** A steer shows from the start, a follow-up only once it has been delivered. */
export const inputIsVisible = ({ kind, state }: PendingInput): boolean =>
  kind === "steer" ? state !== "removed" : state === "delivered";

/** A reply that is announced again keeps its place; a new one goes under the input that it answers. */
export function upsertAssistantTimeline(
  timeline: Timeline,
  entry: AssistantSegmentEntry,
  inputId?: string,
): Timeline {
  const id = entry.assistantMessageId;
  const isReply = (other: TimelineEntry) => isSegment(other, id) || isMessage(other, id);
  const place = timeline.findIndex(isReply);
  if (place >= 0) return putInPlace(timeline, place, entry, isReply);
  const input = timeline.findIndex((other) => other.kind === "input" && other.inputId === inputId);
  return input < 0 ? [...timeline, entry] : timeline.toSpliced(input + 1, 0, entry);
}

/** An input stands where the user message stands that it became, or else above its reply. */
export function upsertInputTimeline(timeline: Timeline, input: PendingInput): Timeline {
  const entry = inputTimelineEntry(input);
  const isOwn = (other: TimelineEntry) => other.kind === "input" && other.inputId === input.inputId;
  const isItsMessage = (other: TimelineEntry) =>
    input.userMessageId !== undefined && isMessage(other, input.userMessageId);

  const messagePlace = timeline.findIndex(isItsMessage);
  const place = messagePlace < 0 ? timeline.findIndex(isOwn) : messagePlace;
  return place < 0
    ? insertBeforeAssistant(timeline, entry, input.assistantMessageId)
    : putInPlace(timeline, place, entry, (other) => isOwn(other) || isItsMessage(other));
}

/** The HQ's user message takes the place of the one that the page showed in advance. */
export function upsertUserMessage(
  timeline: Timeline,
  messageId: string,
  optimisticId: string,
  replyId: string,
): Timeline {
  const isStandIn = (other: TimelineEntry) =>
    isMessage(other, optimisticId) || isMessage(other, messageId);
  const entry = messageEntry(messageId);
  const place = timeline.findIndex((other) => isMessage(other, optimisticId));
  return place < 0
    ? insertBeforeAssistant(
        timeline.filter((other) => !isStandIn(other)),
        entry,
        replyId,
      )
    : putInPlace(timeline, place, entry, isStandIn);
}

export const withoutInput = (timeline: Timeline, inputId: string): Timeline =>
  timeline.filter((entry) => entry.kind !== "input" || entry.inputId !== inputId);

export const withoutMessage = (timeline: Timeline, messageId: string): Timeline =>
  timeline.filter((entry) => !isMessage(entry, messageId));

const isMessage = (entry: TimelineEntry, id: string) =>
  entry.kind === "message" && entry.messageId === id;

const isSegment = (entry: TimelineEntry, id: string) =>
  entry.kind === "assistant_segment" && entry.assistantMessageId === id;

function insertBeforeAssistant(
  timeline: Timeline,
  entry: TimelineEntry,
  replyId: string | undefined,
): Timeline {
  const reply = timeline.findIndex((other) => replyId !== undefined && isSegment(other, replyId));
  return reply < 0 ? [...timeline, entry] : timeline.toSpliced(reply, 0, entry);
}

/** Everything that the entry stands for gives way to it; it appears once, at the given place. */
const putInPlace = (
  timeline: Timeline,
  place: number,
  entry: TimelineEntry,
  replaces: (other: TimelineEntry) => boolean,
): Timeline =>
  timeline.flatMap((other, index) => (index === place ? [entry] : replaces(other) ? [] : [other]));
