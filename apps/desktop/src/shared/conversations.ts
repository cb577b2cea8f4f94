import type { EditFollowUpFrame, EnqueueInputFrame } from "./chat-commands.ts";
import {
  type ConversationKind,
  type MessageOrigin,
  type MobileAgentEvent,
  type MobileImage,
  type PendingInput,
  questionAnswers,
} from "./chat-frames.ts";
import type { MobileApiError, MobileApiErrorCode } from "./hq-error.ts";
import {
  anyRecord,
  byKind,
  flag,
  ifGiven,
  list,
  number,
  oneOf,
  optional,
  orElse,
  orNull,
  type Read,
  type Reader,
  reads,
  record,
  restOf,
  text,
  textOrNull,
  word,
} from "./reader.ts";
import type { GoalStatus } from "./work.ts";

export const MOBILE_EFFORTS = ["low", "medium", "high", "xhigh"] as const;
export type MobileEffort = (typeof MOBILE_EFFORTS)[number];

/** The title of a chat that nobody and nothing has named yet. */
export const UNTITLED = "New Conversation";

export interface ConversationRef {
  readonly id: string;
  readonly origin: "gateway";
}

/** The id "*" stands for every conversation, in invalidations and connection issues. */
export const EVERY_CONVERSATION: ConversationRef = { id: "*", origin: "gateway" };

export type ConversationStatus = "idle" | "running" | "interrupted" | "archived" | "deleted";

export type GoalSummary = Read<typeof goalSummary>;
const goalSummary = record({
  id: text,
  status: word<GoalStatus>(),
  activity: optional(text),
  objective: text,
  checksVerified: orElse(number, 0),
  checksTotal: orElse(number, 0),
  iteration: orElse(number, 0),
  updatedAt: orElse(text, ""),
});

/** Rows, tabs and questions all go by it: without one they would be blank. */
const title = orElse(
  reads((value): value is string => typeof value === "string" && value.trim() !== ""),
  "Untitled",
);

/** A conversation's row as the HQ sends it. */
export type HqConversationSummary = Read<typeof conversation>;
export const conversation = record({
  id: text,
  agentId: text,
  agentName: orElse(text, ""),
  title,
  /** Grows with every change; renames and deletions name it. */
  revision: number,
  status: word<ConversationStatus>(),
  activeTurnId: textOrNull,
  /** Without it a chat would pass for a new one and be used as such. */
  lastSeq: number,
  lastMessagePreview: textOrNull,
  createdAt: orElse(text, ""),
  updatedAt: orElse(text, ""),
  kind: ifGiven(word<ConversationKind>()),
  parentConversationId: optional(text),
  parentTurnId: optional(text),
  subagent: optional(anyRecord),
  /** The sub-agents that work on while no reply runs. */
  backgroundAgents: optional(number),
  effort: optional(orNull(word<MobileEffort>())),
  goal: optional(orNull(goalSummary)),
  archivedAt: optional(orNull(text)),
  deletedAt: optional(orNull(text)),
  pendingCount: orElse(number, 0),
  pendingScheduling: orElse(word<"running" | "paused">(), "running"),
  queueRevision: orElse(number, 0),
});

export type ConversationPage = Read<typeof conversationPage>;
export const conversationPage = record({
  items: list(conversation, "id"),
  nextCursor: textOrNull,
});

/** Without a title the conversation keeps its placeholder. */
export const conversationTitle = record({ title: orElse(text, "") });

/** The row as pages see it: the main process adds where it comes from. */
export interface ConversationSummary extends HqConversationSummary {
  readonly origin: "gateway";
  /** It was read from the cache. */
  readonly offline: boolean;
}

export interface ConversationListResult {
  readonly items: readonly ConversationSummary[];
  readonly nextCursor: string | null;
  /** "unresolved" until the application knows an HQ whose conversations it can list. */
  readonly authority: "unresolved" | "gateway";
  readonly gatewayOnline: boolean;
}

/** Stored ones: an older HQ's still count. */
const images = optional(list(record({ mediaType: word<MobileImage["mediaType"]>(), data: text })));
const routedBy = optional(oneOf(["auto"]));

const pendingInput: Reader<PendingInput> = record({
  inputId: text,
  kind: orElse(oneOf(["steer", "follow_up"]), "steer"),
  text,
  state: word<PendingInput["state"]>(),
  revision: number,
  enqueueOrder: orElse(number, 0),
  createdAt: orElse(text, ""),
  updatedAt: orElse(text, ""),
  targetTurnId: optional(text),
  images,
  runId: optional(text),
  segmentTurnId: optional(text),
  userMessageId: optional(text),
  assistantMessageId: optional(text),
  failureCode: optional(word<MobileApiErrorCode>()),
  failureMessage: optional(text),
  deliveredAt: optional(text),
  routedBy,
});

export type MessageStatus =
  "accepted" | "streaming" | "completed" | "failed" | "cancelled" | "interrupted";

export type MessageContent = Read<typeof content>;
const content = byKind("type", {
  user: record({
    type: word<"user">(),
    text: orElse(text, ""),
    images,
    questionAnswers: optional(questionAnswers),
  }),
  assistant: record({
    type: word<"assistant">(),
    events: orElse(list(record({ type: text }) as Reader<MobileAgentEvent>), []),
  }),
  notice: record({
    type: word<"notice">(),
    kind: orElse(text, ""),
    text: orElse(text, ""),
    conversationId: optional(text),
  }),
});

export type AssistantContent = Extract<MessageContent, { readonly type: "assistant" }>;
export type NoticeContent = Extract<MessageContent, { readonly type: "notice" }>;

/** Where a message from another sender came from; `kind` repeats the origin. */
export interface OriginDetail {
  readonly kind: MessageOrigin;
  readonly [field: string]: unknown;
}

export type ConversationMessage = Read<typeof message>;
const message = record({
  id: text,
  conversationId: orElse(text, ""),
  turnId: orElse(text, ""),
  runId: orElse(text, ""),
  segmentIndex: orElse(number, 0),
  ordinal: orElse(number, 0),
  role: word<"user" | "assistant">(),
  status: orElse(word<MessageStatus>(), "completed"),
  deliveryKind: optional(oneOf(["normal", "steer", "follow_up"])),
  deliveryStatus: optional(word<"pending" | "delivered" | "not_delivered">()),
  routedBy,
  origin: optional(word<MessageOrigin>()),
  originDetail: optional(record({ kind: word<MessageOrigin>() }) as Reader<OriginDetail>),
  content,
  createdAt: orElse(text, ""),
  updatedAt: orElse(text, ""),
});

/** Odd messages never make a conversation unreadable. */
const messages = restOf(message);

/** One atomic read of a conversation: it holds exactly the frames up to `throughSeq`. */
export type ConversationBootstrap<Summary = ConversationSummary> = Omit<
  Read<typeof bootstrap>,
  "conversation"
> & { readonly conversation: Summary };
export const bootstrap = record({
  conversation,
  messages,
  pendingInputs: restOf(pendingInput),
  nextCursor: textOrNull,
  /** Says where the frames go on: a wrong one would lose or double text. */
  throughSeq: number,
  queuePaused: orElse(flag, false),
  queueRevision: orElse(number, 0),
});

export type MessagePage = Read<typeof messagePage>;
export const messagePage = record({
  items: messages,
  nextCursor: textOrNull,
  throughSeq: optional(number),
});

export interface ConversationInvalidation {
  readonly type: "changed" | "deleted" | "resynced";
  readonly conversation: ConversationRef;
}

export interface ConnectionIssue {
  readonly conversation: ConversationRef;
  readonly kind:
    | "repair_required"
    | "rate_limited"
    | "update_required"
    | "server"
    | "gateway_offline";
  readonly message: string;
  readonly retryable: boolean;
  readonly retryAfterMs?: number;
  readonly closeCode?: number;
  /** The page no longer tries by itself. */
  readonly hasGivenUp?: true;
}

/** A cancel or answer that the HQ refused after it was sent. */
export interface CommandIssue {
  readonly conversation: ConversationRef;
  readonly commandId: string;
  readonly kind: "cancel" | "answer";
  /** A random UUID that the page gave this dispatch. */
  readonly localDispatchToken: string;
  readonly questionId?: string;
  readonly ambiguousCorrelation: boolean;
  readonly apiError: MobileApiError;
}

export type ArchiveResult =
  | { readonly ok: true; readonly conversation: ConversationSummary }
  | { readonly ok: false; readonly reason: string | null; readonly message: string };

type Written = "inputId" | "text" | "images";

export interface EnqueueInputRequest
  extends Pick<EnqueueInputFrame, Written | "behavior" | "expectedActiveTurnId"> {
  readonly commandId: string;
}

export interface EditFollowUpRequest extends Pick<EditFollowUpFrame, Written | "expectedRevision"> {
  readonly commandId: string;
}

export type SubagentEntry = Read<typeof subagent>;
const subagent = record({
  /** Also the id of the sub-agent's own conversation. */
  id: text,
  status: word<
    "running" | "waiting_input" | "done" | "failed" | "cancelled" | "interrupted" | "max_turns"
  >(),
  type: orElse(text, ""),
  name: orElse(text, ""),
  description: orElse(text, ""),
  toolCallCount: orElse(number, 0),
  startedAt: orElse(text, ""),
  endedAt: optional(text),
  usage: optional(record({ inputTokens: number, outputTokens: number })),
  report: optional(text),
  oneShot: optional(flag),
});

export const subagents = record({ subagents: list(subagent, "id") });

export type SubagentActionResult =
  { readonly ok: true } | { readonly ok: false; readonly reason: string };

/** A sub-agent or worker did what was asked. */
export const subagentAction = record({ ok: orElse(flag, true) as Reader<true> });
