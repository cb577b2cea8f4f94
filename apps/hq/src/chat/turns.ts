import { randomUUID } from "node:crypto";
import type {
  DoneFrame,
  ErrorFrame,
  MessageOrigin,
  MobileAgentEvent,
  MobileImage,
  PendingInput,
  QuestionCardAnswers,
} from "@orvanta/desktop/shared/chat-frames.ts";
import type {
  ConversationMessage,
  MessageStatus,
  NoticeContent,
  OriginDetail,
} from "@orvanta/desktop/shared/conversations.ts";
import { oneLine } from "../lib/text.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { ConversationDraft, LiveNews } from "./conversation-log.ts";
import { replyEvents, replyText } from "./reply-events.ts";

/** What starts a run: a user's message, or another sender's. */
export interface Turn {
  readonly runId: string;
  readonly text: string;
  readonly images?: readonly MobileImage[];
  readonly questionAnswers?: QuestionCardAnswers;
  readonly origin?: MessageOrigin;
  readonly originDetail?: OriginDetail;
  readonly news?: LiveNews;
}

export type RunError = Pick<ErrorFrame, "error" | "code" | "retryable" | "providerFailure">;

export type RunEnd = { readonly outcome: DoneFrame["outcome"] } | RunError;

/** Starts a run with its first segment and gives the number of its "accepted" frame. */
export function beginRun(draft: ConversationDraft, turn: Turn, input?: PendingInput): number {
  const { runId, text, origin, originDetail } = turn;
  const segment = newSegment(runId, input);
  draft.patch({ status: "running", activeTurnId: runId, lastMessagePreview: preview(text) });
  // Otherwise a chat that nobody has open is never seen working.
  draft.announce();
  const { revision } = draft.summary;
  const seq = draft.frame({ type: "accepted", id: runId, ...segment, revision }, turn.news);
  if (input) deliver(draft, input, segment);
  addSegment(draft, segment, 0, {
    ...deliveryOf(input),
    origin,
    originDetail,
    content: userContent(turn),
  });
  return seq;
}

/** Ends the running segment's text and starts the next one, which answers the steer; gives its id. */
export function steerRun(
  store: ConversationStore,
  draft: ConversationDraft,
  steer: PendingInput,
): string {
  const ended = endSegment(store, draft, "completed");
  if (!ended) throw new Error("only a running reply can be steered");
  const segment = newSegment(ended.runId, steer);
  store.removeInput(draft.summary.id, steer);
  draft.patch({ queueRevision: draft.summary.queueRevision + 1 });
  deliver(draft, steer, segment);
  addSegment(draft, segment, ended.segmentIndex + 1, {
    ...deliveryOf(steer),
    content: userContent(steer),
  });
  return segment.segmentTurnId;
}

export function endRun(store: ConversationStore, draft: ConversationDraft, end: RunEnd): void {
  const running = store.streamingMessage(draft.summary.id)?.message;
  if (!running) return;
  const { runId, turnId: segmentTurnId } = running;
  const run = { id: runId, runId, segmentTurnId };
  if ("outcome" in end) {
    endSegment(store, draft, end.outcome);
    draft.frame({ type: "done", ...run, outcome: end.outcome });
  } else {
    const { error, providerFailure } = end;
    endSegment(store, draft, "failed", {
      type: "error",
      error,
      providerFailure,
      timestamp: new Date().toISOString(),
    });
    draft.frame({ type: "error", ...run, ...end });
  }
  const interrupted = "outcome" in end && end.outcome === "interrupted";
  const status = interrupted ? "interrupted" : "idle";
  // The chat of an agent that was removed is archived before its last run has ended.
  const isArchived = draft.summary.status === "archived";
  draft.patch({ status: isArchived ? "archived" : status, activeTurnId: null });
}

/** Keeps what the running segment said as a message and gives that message. */
function endSegment(
  store: ConversationStore,
  draft: ConversationDraft,
  status: MessageStatus,
  last?: MobileAgentEvent,
) {
  const { id } = draft.summary;
  const segment = store.streamingMessage(id);
  if (!segment) return;
  const events = replyEvents(store.framesAfter(id, segment.firstSeq));
  const text = replyText(events);
  const message = {
    ...segment.message,
    status,
    content: { type: "assistant" as const, events: last ? [...events, last] : events },
    updatedAt: new Date().toISOString(),
  };
  store.putMessage(message, segment.firstSeq);
  if (text) draft.patch({ lastMessagePreview: preview(text) });
  return message;
}

/** A line of the HQ itself; it belongs to no run. */
export function postNotice(draft: ConversationDraft, notice: Omit<NoticeContent, "type">): void {
  const id = randomUUID();
  draft.message(
    {
      id,
      turnId: id,
      runId: id,
      segmentIndex: 0,
      role: "assistant",
      status: "completed",
      content: { type: "notice", ...notice },
    },
    draft.summary.lastSeq,
  );
}

/** One answer within a run, with the message that it answers. */
interface Segment {
  readonly runId: string;
  readonly segmentTurnId: string;
  readonly userMessageId: string;
  readonly assistantMessageId: string;
}

const newSegment = (runId: string, input?: PendingInput): Segment => ({
  runId,
  segmentTurnId: randomUUID(),
  // By this id whoever sent it finds it again.
  userMessageId: input?.inputId ?? randomUUID(),
  assistantMessageId: randomUUID(),
});

function addSegment(
  draft: ConversationDraft,
  { runId, segmentTurnId: turnId, userMessageId, assistantMessageId }: Segment,
  segmentIndex: number,
  asked: Pick<ConversationMessage, "content" | "deliveryKind" | "origin" | "originDetail">,
): void {
  const place = { runId, turnId, segmentIndex };
  const { lastSeq } = draft.summary;
  draft.message(
    { ...place, ...asked, id: userMessageId, role: "user", status: "completed" },
    lastSeq,
  );
  draft.message(
    {
      ...place,
      id: assistantMessageId,
      role: "assistant",
      status: "streaming",
      content: { type: "assistant", events: [] },
    },
    lastSeq,
  );
}

function deliver(draft: ConversationDraft, input: PendingInput, segment: Segment): void {
  const now = new Date().toISOString();
  const delivered: PendingInput = {
    ...input,
    ...segment,
    state: "delivered",
    revision: input.revision + 1,
    updatedAt: now,
    deliveredAt: now,
  };
  const { queueRevision } = draft.summary;
  const id = randomUUID();
  draft.frame({ type: "input_delivered", id, queueRevision, input: delivered, ...segment });
}

const deliveryOf = (input: PendingInput | undefined) =>
  input
    ? {
        deliveryKind: input.kind,
        deliveryStatus: "delivered" as const,
        routedBy: input.routedBy,
      }
    : { deliveryKind: "normal" as const };

export const userContent = ({
  text,
  images,
  questionAnswers,
}: Pick<Turn, "text" | "images" | "questionAnswers">) => ({
  type: "user" as const,
  text,
  images,
  questionAnswers,
});

const preview = (text: string): string => oneLine(text, 140);
