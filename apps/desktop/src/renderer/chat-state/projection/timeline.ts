import type { PendingInput } from "../../../shared/chat-frames.ts";
import type { TimelineEntry } from "./model.ts";

type Timeline = readonly TimelineEntry[];

export const messageEntry = (messageId: string): TimelineEntry => ({ kind: "message", messageId });

export const inputEntry = ({ inputId, userMessageId }: PendingInput): TimelineEntry => ({
  kind: "input",
  inputId,
  ...(userMessageId !== undefined && { userMessageId }),
});

/** A steer shows from the start, a follow-up only once it has been delivered. */
export const inputIsVisible = ({ kind, state }: PendingInput): boolean =>
  kind === "steer" ? state !== "removed" : state === "delivered";

/** Of the message that it shows, which an input has only once it was delivered. No two share one. */
export const entryId = (entry: TimelineEntry): string =>
  entry.kind === "message" ? entry.messageId : (entry.userMessageId ?? entry.inputId);

/** A new reply goes under the message that it answers. */
export function withReply(timeline: Timeline, replyId: string, userMessageId?: string): Timeline {
  const answered = placeOf(timeline, userMessageId);
  const below = answered < 0 ? timeline.length : answered + 1;
  return timeline.toSpliced(below, 0, messageEntry(replyId));
}

/** An input stands where the user message stands that it became, or else above its reply. */
export const upsertInputTimeline = (timeline: Timeline, input: PendingInput): Timeline =>
  upsert(
    timeline,
    inputEntry(input),
    [input.userMessageId, input.inputId],
    input.assistantMessageId,
  );

/** The HQ's user message takes the place of the one that the page showed in advance. */
export const upsertUserMessage = (
  timeline: Timeline,
  messageId: string,
  optimisticId: string,
  replyId: string,
): Timeline => upsert(timeline, messageEntry(messageId), [optimisticId, messageId], replyId);

export const withoutInput = (timeline: Timeline, inputId: string): Timeline =>
  timeline.filter((entry) => entry.kind !== "input" || entry.inputId !== inputId);

export const withoutMessage = (timeline: Timeline, messageId: string): Timeline =>
  timeline.filter((entry) => entryId(entry) !== messageId);

const placeOf = (timeline: Timeline, id: string | undefined): number =>
  timeline.findIndex((entry) => entryId(entry) === id);

/**
 * The entry appears once, and those that it `replaces` no more. It takes the place of the first of
 * them that there is, or else goes above its reply.
 */
function upsert(
  timeline: Timeline,
  entry: TimelineEntry,
  replaces: readonly (string | undefined)[],
  replyId: string | undefined,
): Timeline {
  const place = replaces.map((id) => placeOf(timeline, id)).find((index) => index >= 0);
  if (place === undefined) {
    const reply = placeOf(timeline, replyId);
    return timeline.toSpliced(reply < 0 ? timeline.length : reply, 0, entry);
  }
  return timeline.flatMap((other, index) => {
    if (index === place) return [entry];
    return replaces.includes(entryId(other)) ? [] : [other];
  });
}
