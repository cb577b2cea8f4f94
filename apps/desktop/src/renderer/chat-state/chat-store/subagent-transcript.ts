import type { AcceptedFrame, MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import type { MessageStatus } from "../../../shared/conversations.ts";
import type { ConversationProjection } from "../projection/model.ts";
import type { SubagentMessage } from "./state.ts";

export type Transcript = readonly SubagentMessage[];

/** The user's message to a sub-agent until the HQ has named it. */
export const pendingRowId = (requestId: string): string => `pending:${requestId}`;

export const appendRow = (
  transcript: Transcript,
  row: Omit<SubagentMessage, "ordinal">,
): Transcript => {
  const last = Math.max(0, ...transcript.map(({ ordinal }) => ordinal));
  return [...transcript, { ...row, ordinal: last + 1 }];
};

/** A sub-agent's conversation goes on while its card is open. */
export function applyChildFrame(
  transcript: Transcript,
  frame: MobileSequencedFrame,
  at: string,
): Transcript {
  switch (frame.type) {
    case "accepted": {
      const named = renamePending(transcript, frame);
      // A read can be faster than the frame.
      if (named.some(({ id }) => id === frame.assistantMessageId)) return named;
      return appendRow(named, {
        id: frame.assistantMessageId,
        conversationId: frame.conversationId,
        turnId: frame.segmentTurnId,
        runId: frame.runId,
        role: "assistant",
        status: "streaming",
        content: { type: "assistant", events: [] },
        createdAt: at,
        updatedAt: at,
      });
    }
    case "event":
      return changeStreaming(transcript, frame.runId, (row) =>
        row.content.type === "assistant"
          ? {
              ...row,
              content: { type: "assistant", events: [...row.content.events, frame.event] },
            }
          : row,
      );
    case "done":
    case "error": {
      const status: MessageStatus = frame.type === "error" ? "failed" : frame.outcome;
      return changeStreaming(transcript, frame.runId, (row) => ({ ...row, status }));
    }
    default:
      return transcript;
  }
}

const renamePending = (transcript: Transcript, frame: AcceptedFrame): Transcript =>
  frame.requestId === undefined
    ? transcript
    : transcript.map((row) =>
        row.id === pendingRowId(frame.requestId ?? "")
          ? {
              ...row,
              id: frame.userMessageId,
              turnId: frame.segmentTurnId,
              runId: frame.runId,
            }
          : row,
      );

const changeStreaming = (
  transcript: Transcript,
  runId: string,
  change: (row: SubagentMessage) => SubagentMessage,
): Transcript =>
  transcript.map((row) => (row.runId === runId && row.status === "streaming" ? change(row) : row));

/** A reply that was read while it streams may hold words whose frames are yet to come, or lack some. */
export const inStepWithFrames = (
  stored: Transcript,
  projection: ConversationProjection | undefined,
): Transcript =>
  stored.map((row) => {
    const live = row.status === "streaming" && projection?.liveSegments.get(row.id);
    if (!live) return row;
    return { ...row, status: live.status, content: { type: "assistant", events: live.events } };
  });

/**
 * The HQ's rows with those that only the page has yet: what it sent and the HQ doesn't list, and the
 * replies that are still streaming, of which the page knows more.
 */
export function mergeTranscript(
  current: Transcript,
  stored: Transcript,
  isLocal: (id: string) => boolean,
): { transcript: Transcript; local: Transcript } {
  const statuses = new Map(stored.map(({ id, status }) => [id, status]));
  const turns = new Set(stored.map(({ turnId }) => turnId));
  const isStreaming = ({ id, status }: SubagentMessage) =>
    status === "streaming" && (statuses.get(id) ?? "streaming") === "streaming";

  /** Only a live frame tells which message a pending one became. After a gap its text does. */
  const known = new Set(current.map(({ id }) => id));
  const arrived = new Set(stored.filter(({ id }) => !known.has(id)).map(userTextOf));
  const hasArrived = (row: SubagentMessage) =>
    row.id.startsWith(pendingRowId("")) && arrived.delete(userTextOf(row));

  const local = current.filter(
    (row) =>
      isLocal(row.id) &&
      !hasArrived(row) &&
      (isStreaming(row) || !(statuses.has(row.id) || turns.has(row.turnId))),
  );
  const localIds = new Set(local.map(({ id }) => id));
  const transcript = [...stored.filter(({ id }) => !localIds.has(id)), ...local].toSorted(
    (a, b) => a.ordinal - b.ordinal,
  );
  return { transcript, local };
}

const userTextOf = ({ content }: SubagentMessage): string | null =>
  content.type === "user" ? content.text : null;
