import { randomUUID } from "node:crypto";
import type {
  ErrorFrame,
  MessageOrigin,
  MobileAgentEvent,
  MobileImage,
  PendingInput,
  QuestionAnswers,
  RunOutcome,
} from "../../../desktop/src/shared/chat-frames.ts";
import type {
  MessageStatus,
  NoticeContent,
  OriginDetail,
} from "../../../desktop/src/shared/conversations.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { ConversationDraft, LiveNews } from "./conversation-log.ts";
import { replyEvents, replyText } from "./reply-events.ts";

/** What starts a run: a user's message, or another sender's. */
export interface Turn {
  readonly runId: string;
  readonly text: string;
  readonly images?: readonly MobileImage[];
  readonly questionAnswers?: QuestionAnswers;
  readonly origin?: MessageOrigin;
  readonly originDetail?: OriginDetail;
  readonly news?: LiveNews;
}

export type RunError = Pick<ErrorFrame, "error" | "code" | "retryable" | "providerFailure">;

export type RunEnd = { readonly outcome: RunOutcome } | RunError;

const NO_EVENTS = { type: "assistant", events: [] } as const;

/** Starts a run with its first segment and gives the number of its "accepted" frame. */
export function beginRun(draft: ConversationDraft, turn: Turn, input?: PendingInput): number {
  const { runId } = turn;
  const ids = { userMessageId: randomUUID(), assistantMessageId: randomUUID() };
  const run = { runId, segmentTurnId: runId };
  draft.patch({ status: "running", activeTurnId: runId, lastMessagePreview: preview(turn.text) });
  const { revision } = draft.summary;
  const seq = draft.frame({ type: "accepted", id: runId, ...run, ...ids, revision }, turn.news);
  if (input) deliver(draft, input, { ...run, ...ids });

  const place = { runId, turnId: runId, segmentIndex: 0 };
  draft.message(
    {
      ...place,
      id: ids.userMessageId,
      role: "user",
      status: "completed",
      ...deliveryOf(input),
      ...(turn.origin ? { origin: turn.origin } : {}),
      ...(turn.originDetail ? { originDetail: turn.originDetail } : {}),
      content: userContent(turn),
    },
    seq,
  );
  draft.message(
    {
      ...place,
      id: ids.assistantMessageId,
      role: "assistant",
      status: "streaming",
      content: NO_EVENTS,
    },
    draft.summary.lastSeq,
  );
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
  const { runId } = ended;
  const segmentTurnId = randomUUID();
  const ids = { userMessageId: randomUUID(), assistantMessageId: randomUUID() };
  store.removeInput(draft.summary.id, steer);
  draft.patch({ queueRevision: draft.summary.queueRevision + 1 });
  const seq = deliver(draft, steer, { runId, segmentTurnId, ...ids });

  const place = { runId, turnId: segmentTurnId, segmentIndex: ended.segmentIndex + 1 };
  draft.message(
    {
      ...place,
      id: ids.userMessageId,
      role: "user",
      status: "completed",
      ...deliveryOf(steer),
      content: userContent(steer),
    },
    seq,
  );
  draft.message(
    {
      ...place,
      id: ids.assistantMessageId,
      role: "assistant",
      status: "streaming",
      content: NO_EVENTS,
    },
    seq,
  );
  return segmentTurnId;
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
      ...(providerFailure ? { providerFailure } : {}),
      timestamp: new Date().toISOString(),
    });
    draft.frame({ type: "error", ...run, ...end });
  }
  const interrupted = "outcome" in end && end.outcome === "interrupted";
  draft.patch({ status: interrupted ? "interrupted" : "idle", activeTurnId: null });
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

interface DeliveredAs {
  readonly runId: string;
  readonly segmentTurnId: string;
  readonly userMessageId: string;
  readonly assistantMessageId: string;
}

function deliver(draft: ConversationDraft, input: PendingInput, as: DeliveredAs): number {
  const now = new Date().toISOString();
  return draft.frame({
    type: "input_delivered",
    id: randomUUID(),
    queueRevision: draft.summary.queueRevision,
    input: {
      ...input,
      ...as,
      state: "delivered",
      revision: input.revision + 1,
      updatedAt: now,
      deliveredAt: now,
    },
    ...as,
  });
}

const deliveryOf = (input: PendingInput | undefined) =>
  input
    ? {
        deliveryKind: input.kind,
        deliveryStatus: "delivered" as const,
        ...(input.routedBy ? { routedBy: input.routedBy } : {}),
      }
    : { deliveryKind: "normal" as const };

export const userContent = ({
  text,
  images,
  questionAnswers,
}: Pick<Turn, "text" | "images" | "questionAnswers">) => ({
  type: "user" as const,
  text,
  ...(images ? { images } : {}),
  ...(questionAnswers ? { questionAnswers } : {}),
});

const PREVIEW_LENGTH = 140;

function preview(text: string): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > PREVIEW_LENGTH ? `${line.slice(0, PREVIEW_LENGTH - 1)}…` : line;
}
