import type {
  ConversationKind,
  MessageOrigin,
  MobileAgentEvent,
  MobileImage,
  PendingInput,
  QuestionCardAnswers,
} from "./chat-frames.ts";
import type { FailureKind } from "./failure-kinds.ts";
import type { MobileApiError } from "./hq-error.ts";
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

export interface GoalSummary {
  readonly id: string;
  readonly status: GoalStatus;
  readonly activity?: string;
  readonly objective: string;
  readonly checksVerified: number;
  readonly checksTotal: number;
  readonly iteration: number;
  readonly updatedAt: string;
}

/** A conversation's row as the HQ sends it. */
export interface HqConversationSummary {
  readonly id: string;
  readonly agentId: string;
  readonly agentName: string;
  readonly title: string;
  /** Grows with every change; renames and deletions name it. */
  readonly revision: number;
  readonly status: ConversationStatus;
  readonly activeTurnId: string | null;
  readonly lastSeq: number;
  readonly lastMessagePreview: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly kind?: ConversationKind;
  readonly parentConversationId?: string;
  readonly parentTurnId?: string;
  readonly subagent?: Readonly<Record<string, unknown>>;
  /** The sub-agents that work on while no reply runs. */
  readonly backgroundAgents?: number;
  readonly effort?: MobileEffort | null;
  readonly goal?: GoalSummary | null;
  readonly archivedAt?: string | null;
  readonly deletedAt?: string | null;
  readonly pendingCount: number;
  readonly pendingScheduling: "running" | "paused";
  readonly queueRevision: number;
}

/** The row as pages see it: the main process adds where it comes from and whether it can change. */
export interface ConversationSummary extends HqConversationSummary {
  readonly origin: "gateway";
  readonly offline: boolean;
  readonly readOnly: boolean;
}

export interface ConversationListResult {
  readonly items: readonly ConversationSummary[];
  readonly nextCursor: string | null;
  /** "unresolved" until the application knows an HQ whose conversations it can list. */
  readonly authority: "unresolved" | "gateway";
  readonly gatewayOnline: boolean;
}

export type MessageStatus =
  "accepted" | "streaming" | "completed" | "failed" | "cancelled" | "interrupted";

export interface UserContent {
  readonly type: "user";
  readonly text: string;
  readonly images?: readonly MobileImage[];
  readonly questionAnswers?: QuestionCardAnswers;
}

export interface AssistantContent {
  readonly type: "assistant";
  readonly events: readonly MobileAgentEvent[];
}

export interface NoticeContent {
  readonly type: "notice";
  readonly kind: string;
  readonly text: string;
  readonly conversationId?: string;
}

export type MessageContent = UserContent | AssistantContent | NoticeContent;

/** Where a message from another sender came from; `kind` repeats the origin. */
export interface OriginDetail {
  readonly kind: MessageOrigin;
  readonly [field: string]: unknown;
}

export interface ConversationMessage {
  readonly id: string;
  readonly conversationId: string;
  readonly turnId: string;
  readonly runId: string;
  readonly segmentIndex: number;
  readonly ordinal: number;
  readonly role: "user" | "assistant";
  readonly status: MessageStatus;
  readonly deliveryKind?: "normal" | "steer" | "follow_up";
  readonly deliveryStatus?: "pending" | "delivered" | "not_delivered";
  readonly routedBy?: "auto";
  readonly origin?: MessageOrigin;
  readonly originDetail?: OriginDetail;
  readonly content: MessageContent;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** One atomic read of a conversation: it holds exactly the frames up to `throughSeq`. */
export interface ConversationBootstrap<Summary = ConversationSummary> {
  readonly conversation: Summary;
  readonly messages: readonly ConversationMessage[];
  readonly pendingInputs: readonly PendingInput[];
  readonly nextCursor: string | null;
  readonly throughSeq: number;
  readonly queuePaused: boolean;
  readonly queueRevision: number;
}

export interface MessagePage {
  readonly items: readonly ConversationMessage[];
  readonly nextCursor: string | null;
  readonly throughSeq?: number;
}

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

export interface EnqueueInputRequest {
  readonly commandId: string;
  readonly inputId: string;
  readonly text: string;
  readonly images?: readonly MobileImage[];
  readonly behavior: "steer" | "auto" | "followUp";
  readonly expectedActiveTurnId?: string;
}

export interface EditFollowUpRequest {
  readonly commandId: string;
  readonly inputId: string;
  readonly expectedRevision: number;
  readonly text: string;
  readonly images?: readonly MobileImage[];
}

export interface ChatIpcError {
  readonly message: string;
  /** "superseded": the conversation's subscription changed before the command was acknowledged. */
  readonly kind?: FailureKind | "superseded";
  readonly apiError?: MobileApiError;
}

/** Every chat request resolves with this envelope; the bridge turns a failure into a rejection. */
export type ChatIpcResult<T> =
  { readonly ok: true; readonly value: T } | { readonly ok: false; readonly error: ChatIpcError };

/** What a failed chat request rejects with on the page: own fields of an error don't cross. */
export interface ChatIpcFailure {
  readonly orvantaChatIpcFailure: true;
  readonly error: ChatIpcError;
}

export interface SubagentEntry {
  /** Also the id of the sub-agent's own conversation. */
  readonly id: string;
  readonly status:
    | "running"
    | "waiting_input"
    | "done"
    | "failed"
    | "cancelled"
    | "interrupted"
    | "max_turns";
  readonly type: string;
  readonly name: string;
  readonly description: string;
  readonly toolCallCount: number;
  readonly startedAt: string;
  readonly endedAt?: string;
  readonly usage?: { readonly inputTokens: number; readonly outputTokens: number };
  readonly report?: string;
  readonly oneShot?: boolean;
}

export type SubagentActionResult =
  { readonly ok: true } | { readonly ok: false; readonly reason: string };
