/*
 * Builds the records and stream frames that tests feed to the chat's state. Factories fill in
 * fixed defaults, and those that take changes spread them last, so that a test names only what
 * matters to it. The ids of a run derive from its name: `accepted("r", 1)` names the messages
 * "r-user" and "r-reply", the same ids that `storedRun("r", 1)` gives, so streamed and stored
 * forms of one run can meet in a test.
 */
import type {
  AcceptedFrame,
  DoneFrame,
  ErrorFrame,
  EventFrame,
  InputDeliveredFrame,
  InputTransitionFrame,
  PendingInput,
} from "../../../shared/chat-frames.ts";
import type {
  ConversationBootstrap,
  ConversationListResult,
  ConversationMessage,
  ConversationSummary,
} from "../../../shared/conversations.ts";
import type { ConversationKey } from "../conversation-keys.ts";

/** Records for tests of the chat's state: one idle conversation "c1" of the agent "a1". */

export const c1: ConversationKey = "c1";
/**
 * One fixed time for every record, so that comparisons don't depend on the clock.
 */
const AT = "2026-01-05T10:00:00.000Z";

/**
 * The changes replace whole fields; one given as `undefined` replaces its default too.
 */
export const summary = (changes: Partial<ConversationSummary> = {}): ConversationSummary => ({
  id: "c1",
  origin: "gateway",
  agentId: "a1",
  agentName: "Ada",
  title: "New Conversation",
  revision: 1,
  status: "idle",
  activeTurnId: null,
  lastSeq: 0,
  lastMessagePreview: null,
  createdAt: AT,
  updatedAt: AT,
  pendingCount: 0,
  pendingScheduling: "running",
  queueRevision: 0,
  offline: false,
  ...changes,
});

/** A page of the list of conversations, from an HQ that answers. */
export const listOf = (
  items: readonly ConversationSummary[],
  nextCursor: string | null = null,
): ConversationListResult => ({ items, nextCursor, authority: "gateway", gatewayOnline: true });

/**
 * The first changes are for the page, the second for the conversation in it. Values that stand in
 * both, such as `queueRevision`, aren't kept in step: a test that needs them equal sets both.
 */
export const bootstrap = (
  changes: Partial<ConversationBootstrap> = {},
  conversation: Partial<ConversationSummary> = {},
): ConversationBootstrap => ({
  conversation: summary(conversation),
  messages: [],
  pendingInputs: [],
  nextCursor: null,
  throughSeq: 0,
  queuePaused: false,
  queueRevision: 0,
  ...changes,
});

/** The user's message and the reply of one finished run, as the HQ stores them. */
export function storedRun(
  run: string,
  ordinal: number,
  text = run,
): [user: ConversationMessage, reply: ConversationMessage] {
  const common = {
    conversationId: "c1",
    turnId: run,
    runId: run,
    segmentIndex: 0,
    status: "completed",
    createdAt: AT,
    updatedAt: AT,
  } as const;
  // A run takes two ordinals: `storedRun("r1", 1)` uses 1 and 2, so the next run starts at 3.
  return [
    {
      ...common,
      id: `${run}-user`,
      ordinal,
      role: "user",
      deliveryKind: "normal",
      content: { type: "user", text },
    },
    {
      ...common,
      id: `${run}-reply`,
      ordinal: ordinal + 1,
      role: "assistant",
      content: { type: "assistant", events: [word(`reply to ${text}`)] },
    },
  ];
}

export const word = (text: string) => ({ type: "text_delta", text });

/**
 * The run's name is also its segment's turn id here. `delivered` doesn't use these keys, because
 * its input starts a segment with another id.
 */
const runKeys = (run: string, seq: number) => ({
  id: run,
  conversationId: "c1",
  runId: run,
  segmentTurnId: run,
  seq,
});

export const accepted = (
  run: string,
  seq: number,
  changes: Partial<AcceptedFrame> = {},
): AcceptedFrame => ({
  type: "accepted",
  ...runKeys(run, seq),
  userMessageId: `${run}-user`,
  assistantMessageId: `${run}-reply`,
  revision: seq + 1,
  ...changes,
});

/**
 * Without an event of its own, the frame carries its number as text: `event("r", 3)` adds "3", so
 * the joined text shows which frames were taken, and in what order.
 */
export const event = (
  run: string,
  seq: number,
  agentEvent: EventFrame["event"] = word(`${seq}`),
): EventFrame => ({ type: "event", ...runKeys(run, seq), event: agentEvent });

export const done = (
  run: string,
  seq: number,
  outcome: DoneFrame["outcome"] = "completed",
): DoneFrame => ({ type: "done", ...runKeys(run, seq), outcome });

export const failed = (run: string, seq: number, error = "The model failed"): ErrorFrame => ({
  type: "error",
  ...runKeys(run, seq),
  error,
});

/**
 * Each input has `enqueueOrder` 1 by default; a test with several in a queue sets the order
 * itself.
 */
export const pendingInput = (
  inputId: string,
  changes: Partial<PendingInput> = {},
): PendingInput => ({
  inputId,
  kind: "follow_up",
  text: inputId,
  state: "queued",
  revision: 1,
  enqueueOrder: 1,
  createdAt: AT,
  updatedAt: AT,
  ...changes,
});

/**
 * The queue's revision follows `seq`, so a later frame also carries a newer queue.
 */
export const inputFrame = (
  type: InputTransitionFrame["type"],
  seq: number,
  input: PendingInput,
): InputTransitionFrame => ({
  type,
  id: `command-${seq}`,
  conversationId: "c1",
  seq,
  queueRevision: seq,
  input,
});

/**
 * The input is copied, so the caller's record keeps its state. The messages are named after the
 * input and not the run: input "i1" in run "r1" gives segment "r1-i1" and message "i1-user".
 */
export const delivered = (seq: number, input: PendingInput, run: string): InputDeliveredFrame => ({
  type: "input_delivered",
  id: `command-${seq}`,
  conversationId: "c1",
  seq,
  queueRevision: seq,
  input: { ...input, state: "delivered" },
  runId: run,
  segmentTurnId: `${run}-${input.inputId}`,
  userMessageId: `${input.inputId}-user`,
  assistantMessageId: `${input.inputId}-reply`,
});
