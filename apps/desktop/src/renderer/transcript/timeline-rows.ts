import type { MobileAgentEvent, PendingInput } from "../../shared/chat-frames.ts";
import type { ConversationMessage } from "../../shared/conversations.ts";
import { isPendingSteer } from "../chat-state/delivery.ts";
import {
  type ConversationProjection,
  optimisticMessageId,
  type TimelineEntry,
} from "../chat-state/projection/model.ts";
import { isReply, newestReply, type Reply } from "../chat-state/projection/replies.ts";
import { entryId } from "../chat-state/projection/timeline.ts";
import { isQuietReply, lastWord } from "../chat-state/quiet-reply.ts";
import { mergeSubagentEventLists } from "../chat-state/subagent-groups.ts";
import { currentStep, type ToolStep } from "../chat-state/tool-step.ts";
import { memoByIdentity } from "../lib/memo.ts";
import { isSameList } from "../lib/reuse.ts";
import { agentOriginDetail } from "./messages/origin-detail.ts";

/** What the transcript draws, from top to bottom. */
export type TimelineRow = { readonly key: string } & (
  | { readonly kind: "input"; readonly input: PendingInput; readonly step: ToolStep | null }
  | { readonly kind: "message"; readonly message: ConversationMessage; readonly isQuiet: boolean }
  | { readonly kind: "thread"; readonly threadId: string }
  | {
      readonly kind: "reply";
      readonly runId: string;
      readonly events: readonly MobileAgentEvent[];
      readonly status: Reply["status"];
    }
);

/**
 * Answers the rows of a projection. A row that a later projection leaves as it is stays the same
 * object, and so does what has been drawn for it.
 */
export function createRowReader(): typeof timelineRows {
  let known: ReadonlyMap<string, TimelineRow> = new Map();
  return (projection, start) => {
    const rows = timelineRows(projection, start).map((row) => {
      const before = known.get(row.key);
      return before && isSameRow(before, row) ? before : row;
    });
    known = new Map(rows.map((row) => [row.key, row]));
    return rows;
  };
}

/** Asked of every run of a routine for each new word below them. */
const isQuiet = memoByIdentity((events: readonly MobileAgentEvent[]) =>
  isQuietReply(lastWord(events)),
);

/** The rows of a projection's timeline from one of its entries on. */
export function timelineRows(projection: ConversationProjection, start = 0): TimelineRow[] {
  const { timeline, messages, inputs } = projection;
  const replies = timeline.map((entry) => {
    const message = messages.get(entryId(entry));
    return message && isReply(message) ? message : undefined;
  });
  const events = mergeSubagentEventLists(replies.map((reply) => reply?.content.events ?? null));

  /** A routine that has nothing to tell, not even a failure, is one line, without its reply. */
  const isQuietRun = (index: number): boolean => {
    const entry = timeline[index];
    if (replies[index] || entry?.kind !== "message") return false;
    if (messages.get(entry.messageId)?.origin !== "routine") return false;
    const reply = replies[index + 1];
    if (!reply || reply.status === "streaming" || reply.status === "failed") return false;
    return isQuiet(reply.content.events);
  };

  const rowOf = (entry: TimelineEntry, index: number): TimelineRow | null => {
    if (entry.kind === "input") {
      const input = inputs.get(entry.inputId);
      if (!input) return null;
      const step = isPendingSteer(input) ? runningStep(projection) : null;
      return { key: `input:${entry.inputId}`, kind: "input", input, step };
    }
    const reply = replies[index];
    if (reply) {
      if (isQuietRun(index - 1)) return null;
      const { id, runId, status } = reply;
      return { key: `reply:${id}`, kind: "reply", runId, events: events[index] ?? [], status };
    }
    const message = messages.get(entry.messageId);
    if (!message) return null;
    const key = `message:${lastingId(projection, message)}`;
    return { key, kind: "message", message, isQuiet: isQuietRun(index) };
  };

  const rows = timeline.slice(start).flatMap((entry, offset) => rowOf(entry, start + offset) ?? []);
  return withThreadStates(rows);
}

/**
 * What the user sends is one row from the start: drawn anew once the HQ has named it, it would lose
 * what is selected in it, and its pictures would blink.
 */
function lastingId(
  { messages, firstMessageIds }: ConversationProjection,
  { id, runId }: ConversationMessage,
): string {
  const firstId = optimisticMessageId(runId);
  const hasBegunRun = firstMessageIds.get(runId) === id;
  return hasBegunRun && !messages.has(firstId) ? firstId : id;
}

/** A thread's state stands after its last message. */
function withThreadStates(rows: TimelineRow[]): TimelineRow[] {
  const lastRows = new Map(rows.map((row) => [threadOf(row), row]));
  return rows.flatMap((row): TimelineRow[] => {
    const threadId = threadOf(row);
    const isLast = threadId && lastRows.get(threadId) === row;
    return isLast ? [row, { key: `thread:${threadId}`, kind: "thread", threadId }] : [row];
  });
}

const threadOf = (row: TimelineRow): string | undefined =>
  row.kind === "message" && row.message.origin === "agent"
    ? agentOriginDetail(row.message.originDetail)?.threadId
    : undefined;

const runningStep = (projection: ConversationProjection): ToolStep | null =>
  currentStep(
    newestReply(projection, ({ status }) => status === "streaming")?.content.events ?? [],
  );

function isSameRow(a: TimelineRow, b: TimelineRow): boolean {
  if (a.kind === "thread") return b.kind === "thread";
  if (a.kind === "input")
    return b.kind === "input" && a.input === b.input && a.step?.id === b.step?.id;
  if (a.kind === "message") {
    return b.kind === "message" && a.message === b.message && a.isQuiet === b.isQuiet;
  }
  return b.kind === "reply" && a.status === b.status && isSameList(a.events, b.events);
}
