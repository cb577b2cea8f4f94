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

/** Of the message that it shows, which an input has only once it was delivered. No two share one. */
export function entryId(entry: TimelineEntry): string {
  switch (entry.kind) {
    case "message":
      return entry.messageId;
    case "input":
      return entry.userMessageId ?? entry.inputId;
    case "assistant_segment":
      return entry.assistantMessageId;
  }
}

/** A reply that is announced again keeps its place; a new one goes under the message that it answers. */
export function upsertAssistantTimeline(
  timeline: Timeline,
  entry: AssistantSegmentEntry,
  userMessageId?: string,
): Timeline {
  const answered = placeOf(timeline, userMessageId);
  const below = answered < 0 ? timeline.length : answered + 1;
  return upsert(timeline, entry, [entry.assistantMessageId], below);
}

/** An input stands where the user message stands that it became, or else above its reply. */
export const upsertInputTimeline = (timeline: Timeline, input: PendingInput): Timeline =>
  upsert(
    timeline,
    inputTimelineEntry(input),
    [input.userMessageId, input.inputId],
    placeAbove(timeline, input.assistantMessageId),
  );

/** The HQ's user message takes the place of the one that the page showed in advance. */
export const upsertUserMessage = (
  timeline: Timeline,
  messageId: string,
  optimisticId: string,
  replyId: string,
): Timeline =>
  upsert(
    timeline,
    messageEntry(messageId),
    [optimisticId, messageId],
    placeAbove(timeline, replyId),
  );

export const withoutInput = (timeline: Timeline, inputId: string): Timeline =>
  timeline.filter((entry) => entry.kind !== "input" || entry.inputId !== inputId);

export const withoutMessage = (timeline: Timeline, messageId: string): Timeline =>
  timeline.filter((entry) => entryId(entry) !== messageId);

const placeOf = (timeline: Timeline, id: string | undefined): number =>
  timeline.findIndex((entry) => entryId(entry) === id);

function placeAbove(timeline: Timeline, replyId: string | undefined): number {
  const reply = placeOf(timeline, replyId);
  return reply < 0 ? timeline.length : reply;
}

/**
 * The entry appears once, and those that it `replaces` no more. It takes the place of the first of
 * them that there is, or else the given one.
 */
function upsert(
  timeline: Timeline,
  entry: TimelineEntry,
  replaces: readonly (string | undefined)[],
  orElse: number,
): Timeline {
  const place = replaces.map((id) => placeOf(timeline, id)).find((index) => index >= 0);
  if (place === undefined) return timeline.toSpliced(orElse, 0, entry);
  return timeline.flatMap((other, index) => {
    if (index === place) return [entry];
    return replaces.includes(entryId(other)) ? [] : [other];
  });
}
