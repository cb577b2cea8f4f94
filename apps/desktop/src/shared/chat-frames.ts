import { errorCode } from "./hq-error.ts";
import {
  anyRecord,
  byKind,
  count,
  exactly,
  filledText,
  flag,
  ifGiven,
  list,
  oneOf,
  optional,
  orNull,
  type Read,
  type Reader,
  reads,
  record,
  such,
  text,
  uuid,
  wholeList,
} from "./reader.ts";
import { isNonemptyString } from "./records.ts";

/**
 * What an HQ writes to the chat's WebSocket, and the records that both sides send. A key that isn't
 * named here fails a frame as a whole: the HQ then speaks another contract, and guessing could lose
 * or double text.
 */

export const MOBILE_CONTRACT_VERSION = 1;

const RUN_ID_BYTES = 256;

/** Runs that the HQ starts have names of its own choosing, so a run id needn't be a UUID. */
export const isRunId = (value: unknown): value is string =>
  typeof value === "string" &&
  value.length <= RUN_ID_BYTES &&
  /[^ \t\r\n]/.test(value) &&
  new TextEncoder().encode(value).length <= RUN_ID_BYTES;
export const runId = reads(isRunId);

/** Characters are code points, so that an emoji counts once. */
const textUpTo = (limit: number) =>
  such(
    text,
    (value) => value.length <= limit || (value.length <= 2 * limit && [...value].length <= limit),
  );

const RFC_3339 = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)$/i;
export const time = such(
  text,
  (value) => RFC_3339.test(value) && !Number.isNaN(Date.parse(value.toUpperCase())),
);

export const IMAGE_MEDIA_TYPES = ["image/jpeg", "image/png", "image/gif", "image/webp"] as const;

export type MobileImage = Read<typeof image>;
/** Its data is in Base64. */
const image = exactly({ mediaType: oneOf(IMAGE_MEDIA_TYPES), data: filledText });
export const images = such(wholeList(image), ({ length }) => length <= 10);

export type QuestionAnswer = Read<typeof questionAnswer>;
const questionAnswer = record({ question: text, selected: list(text), other: optional(text) });

/** The answers of one question card, with the tool call that asked. */
export type QuestionCardAnswers = Read<typeof questionAnswers>;
export const questionAnswers = record({ toolCallId: text, answers: list(questionAnswer) });

/** What an agent does; the transcript reads the fields by type and survives a type it doesn't know. */
export interface MobileAgentEvent {
  readonly type: string;
  readonly [field: string]: unknown;
}
const agentEvent = such(anyRecord, ({ type }) =>
  isNonemptyString(type),
) as Reader<MobileAgentEvent>;

export type ProviderFailure = Read<typeof providerFailure>;
export const providerFailure = exactly({
  category: textUpTo(64),
  provider: textUpTo(128),
  model: textUpTo(256),
  credentialSlot: orNull(textUpTo(128)),
  authMethod: orNull(oneOf(["api_key", "oauth"])),
  credentialRevision: orNull(count),
  toolEffects: oneOf(["none", "completed", "unknown"]),
  retryAfterMs: ifGiven(count),
  detail: ifGiven(textUpTo(300)),
  refresh: ifGiven(
    exactly({ state: oneOf(["renewing", "renewed", "failed_temporary", "revoked"]), at: time }),
  ),
});

/** A steer or follow-up in a conversation's queue. */
export type PendingInput = Read<typeof pendingInput>;
const pendingInput = exactly({
  inputId: uuid,
  kind: oneOf(["steer", "follow_up"]),
  text,
  state: oneOf(["queued", "delivering", "delivered", "failed", "removed"]),
  revision: count,
  enqueueOrder: count,
  createdAt: time,
  updatedAt: time,
  targetTurnId: ifGiven(runId),
  images: ifGiven(images),
  runId: ifGiven(runId),
  segmentTurnId: ifGiven(uuid),
  userMessageId: ifGiven(uuid),
  assistantMessageId: ifGiven(uuid),
  failureCode: ifGiven(errorCode),
  failureMessage: ifGiven(filledText),
  deliveredAt: ifGiven(time),
  routedBy: ifGiven(oneOf(["auto"])),
});

export const CONVERSATION_MESSAGE_ORIGINS = [
  "user",
  "notification",
  "parent",
  "agent",
  "routine",
  "wake",
  "goal",
  "handoff",
] as const;
export type MessageOrigin = (typeof CONVERSATION_MESSAGE_ORIGINS)[number];

export type ConversationKind = NonNullable<AcceptedFrame["kind"]>;

const type = text;

const runKeys = { type, id: runId, conversationId: uuid, runId, segmentTurnId: runId, seq: count };

/** A run's frames repeat the run id as their own. */
const ofRun = <Frame extends { readonly id: string; readonly runId: string }>(
  frame: Reader<Frame>,
) => such(frame, ({ id, runId }) => id === runId);

const inputKeys = {
  type,
  id: uuid,
  conversationId: uuid,
  seq: count,
  queueRevision: count,
  input: pendingInput,
};
const inputTransition = exactly(inputKeys);

const queueTransition = exactly({
  type,
  conversationId: uuid,
  seq: count,
  queueRevision: count,
  queuePaused: flag,
  pendingFollowUpCount: count,
  id: ifGiven(uuid),
});

/** The frames of a conversation's one ordered stream. */
const sequenced = {
  accepted: ofRun(
    exactly({
      ...runKeys,
      userMessageId: uuid,
      assistantMessageId: uuid,
      revision: count,
      origin: ifGiven(oneOf(CONVERSATION_MESSAGE_ORIGINS)),
      kind: ifGiven(oneOf(["user", "subagent"])),
      requestId: ifGiven(textUpTo(256)),
      retryOf: ifGiven(textUpTo(256)),
    }),
  ),
  event: ofRun(exactly({ ...runKeys, event: agentEvent })),
  done: ofRun(exactly({ ...runKeys, outcome: oneOf(["completed", "cancelled", "interrupted"]) })),
  error: ofRun(
    exactly({
      ...runKeys,
      error: filledText,
      code: ifGiven(errorCode),
      retryable: ifGiven(flag),
      providerFailure: ifGiven(providerFailure),
    }),
  ),
  input_accepted: inputTransition,
  input_updated: inputTransition,
  input_removed: inputTransition,
  input_failed: inputTransition,
  input_delivered: exactly({
    ...inputKeys,
    runId,
    segmentTurnId: uuid,
    userMessageId: uuid,
    assistantMessageId: uuid,
  }),
  queue_paused: queueTransition,
  queue_resumed: queueTransition,
};

const viewKeys = { type, id: filledText };
const shown = { url: text, title: text, control: oneOf(["user", "agent"]) };

const browserView = {
  browser_view_started: exactly({ ...viewKeys, ...shown, width: count, height: count }),
  /** Its data is a JPEG picture in Base64. */
  browser_view_frame: exactly({
    ...viewKeys,
    seq: count,
    data: filledText,
    width: count,
    height: count,
  }),
  browser_view_state: exactly({ ...viewKeys, ...shown, dialog: ifGiven(text) }),
  browser_view_stopped: exactly({
    ...viewKeys,
    reason: oneOf(["client", "replaced", "session_closed", "socket_closed"]),
  }),
  browser_view_error: exactly({
    ...viewKeys,
    code: oneOf(["no_session", "unavailable"]),
    error: filledText,
  }),
};

const voice = such(record({ id: filledText }), (frame) => !Object.hasOwn(frame, "seq"));

const frames = {
  hello_ack: exactly({ type, contractVersion: oneOf([MOBILE_CONTRACT_VERSION]) }),
  conversation_subscribed: exactly({ type, id: uuid, conversationId: uuid, throughSeq: count }),
  command_rejected: exactly({
    type,
    id: runId,
    code: errorCode,
    error: filledText,
    retryable: flag,
    conversationId: ifGiven(uuid),
    details: ifGiven(anyRecord),
  }),
  browser_session: exactly({
    type,
    id: uuid,
    agentId: filledText,
    conversationId: uuid,
    state: oneOf(["open", "closed"]),
    profile: ifGiven(text),
  }),
  subagent_progress: exactly({
    type,
    id: filledText,
    conversationId: filledText,
    runId: filledText,
    event: exactly({
      type: oneOf(["subagent_progress"]),
      subagentId: filledText,
      status: oneOf(["running", "waiting_input"]),
      toolCallCount: count,
      elapsedMs: count,
      detail: ifGiven(text),
      question: ifGiven(text),
    }),
  }),
  // The application has no voice exchange; it only has to let these pass.
  voice_state: voice,
  voice_transcript: voice,
  voice_error: voice,
  voice_stopped: voice,
  voice_speech: record({ id: filledText, seq: count }),
};

/** The frames that a table's readers give, by their type. */
type FrameOf<Readers> = Readers extends unknown
  ? { [Type in keyof Readers]: Read<Readers[Type]> & { readonly type: Type } }[keyof Readers]
  : never;

/** A frame of a type that no table names is odd. */
export function frameOf<Tables extends Readonly<Record<string, Reader<object>>>[]>(
  ...tables: Tables
) {
  const readers: Readonly<Record<string, Reader<object>>> = Object.assign({}, ...tables);
  const isNamed = (frame: object) => "type" in frame && Object.hasOwn(readers, String(frame.type));
  return such(byKind("type", readers), isNamed) as Reader<FrameOf<Tables[number]>>;
}

export type MobileServerFrame = Read<typeof serverFrame>;
export const serverFrame = frameOf(frames, sequenced, browserView);

export type MobileSequencedFrame = FrameOf<typeof sequenced>;
export const isSequenced = (frame: MobileServerFrame): frame is MobileSequencedFrame =>
  Object.hasOwn(sequenced, frame.type);

export type BrowserViewServerFrame = FrameOf<typeof browserView>;
export type BrowserViewControl = ServerFrame<"browser_view_state">["control"];

export type OfType<Frame, Type> = Extract<Frame, { readonly type: Type }>;
export type ServerFrame<Type extends MobileServerFrame["type"]> = OfType<MobileServerFrame, Type>;
export type ConversationSubscribedFrame = ServerFrame<"conversation_subscribed">;
export type CommandRejectedFrame = ServerFrame<"command_rejected">;
export type AcceptedFrame = ServerFrame<"accepted">;
export type EventFrame = ServerFrame<"event">;
export type DoneFrame = ServerFrame<"done">;
export type ErrorFrame = ServerFrame<"error">;
export type InputDeliveredFrame = ServerFrame<"input_delivered">;
export type InputTransitionFrame = ServerFrame<
  "input_accepted" | "input_updated" | "input_removed" | "input_failed"
>;
export type QueueTransitionFrame = ServerFrame<"queue_paused" | "queue_resumed">;
export type BrowserSessionFrame = ServerFrame<"browser_session">;
export type SubagentProgressFrame = ServerFrame<"subagent_progress">;
