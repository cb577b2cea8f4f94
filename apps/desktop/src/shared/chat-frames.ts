import type { MobileApiErrorCode } from "./hq-error.ts";
import { list, number, oneOf, optional, orElse, type Read, record, text, word } from "./reader.ts";

/** The frames of the chat WebSocket between the application and an HQ. */

export const MOBILE_CONTRACT_VERSION = 1;
export const CHAT_CHANNEL_ID = "kelmora";
export const MAX_MESSAGE_IMAGES = 10;

export const IMAGE_MEDIA_TYPES = ["image/jpeg", "image/png", "image/gif", "image/webp"] as const;
export const INPUT_KINDS = ["steer", "follow_up"] as const;
export const INPUT_STATES = ["queued", "delivering", "delivered", "failed", "removed"] as const;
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
export const CONVERSATION_KINDS = ["user", "subagent"] as const;
export const PROVIDER_AUTH_METHODS = ["api_key", "oauth"] as const;
export const PROVIDER_TOOL_EFFECTS = ["none", "completed", "unknown"] as const;
export const PROVIDER_REFRESH_STATES = [
  "renewing",
  "renewed",
  "failed_temporary",
  "revoked",
] as const;
export const RUN_OUTCOMES = ["completed", "cancelled", "interrupted"] as const;
export const BROWSER_VIEW_CONTROLS = ["user", "agent"] as const;
export const BROWSER_VIEW_STOP_REASONS = [
  "client",
  "replaced",
  "session_closed",
  "socket_closed",
] as const;
export const BROWSER_VIEW_ERROR_CODES = ["no_session", "unavailable"] as const;

type OneOf<T extends readonly unknown[]> = T[number];

export type MessageOrigin = OneOf<typeof CONVERSATION_MESSAGE_ORIGINS>;
export type ConversationKind = OneOf<typeof CONVERSATION_KINDS>;
export type RunOutcome = OneOf<typeof RUN_OUTCOMES>;
export type BrowserViewControl = OneOf<typeof BROWSER_VIEW_CONTROLS>;

export type MobileImage = Read<typeof image>;
const image = record({
  mediaType: word<OneOf<typeof IMAGE_MEDIA_TYPES>>(),
  /** Base64. */
  data: text,
});
export const images = optional(list(image));

export interface ClientLocation {
  readonly timezone: string;
  readonly utcOffsetMinutes: number;
  readonly locale: string;
  readonly region?: string;
}

export type QuestionAnswer = Read<typeof questionAnswer>;
const questionAnswer = record({ question: text, selected: list(text), other: optional(text) });

/** The answers of one question card, with the tool call that asked. */
export type QuestionCardAnswers = Read<typeof questionAnswers>;
export const questionAnswers = record({ toolCallId: text, answers: list(questionAnswer) });

export interface ProviderFailure {
  readonly category: string;
  readonly provider: string;
  readonly model: string;
  readonly credentialSlot: string | null;
  readonly authMethod: OneOf<typeof PROVIDER_AUTH_METHODS> | null;
  readonly credentialRevision: number | null;
  readonly toolEffects: OneOf<typeof PROVIDER_TOOL_EFFECTS>;
  readonly retryAfterMs?: number;
  readonly detail?: string;
  readonly refresh?: {
    readonly state: OneOf<typeof PROVIDER_REFRESH_STATES>;
    readonly at: string;
  };
}

export const routedBy = optional(oneOf(["auto"]));

/** A steer or follow-up in a conversation's queue. */
export type PendingInput = Read<typeof pendingInput>;
export const pendingInput = record({
  inputId: text,
  kind: orElse(oneOf(INPUT_KINDS), "steer"),
  text,
  state: word<OneOf<typeof INPUT_STATES>>(),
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

/** What an agent does; the transcript reads the fields by type and survives a type it doesn't know. */
export interface MobileAgentEvent {
  readonly type: string;
  readonly [field: string]: unknown;
}

// What the client writes.

export interface HelloFrame {
  readonly type: "hello";
  readonly contractVersion: typeof MOBILE_CONTRACT_VERSION;
  readonly capabilities: readonly string[];
}

export interface SubscribeConversationFrame {
  readonly type: "subscribe_conversation";
  readonly id: string;
  readonly agentId: string;
  readonly conversationId: string;
  readonly sinceSeq: number;
}

export interface MessageFrame {
  readonly type: "message";
  readonly id: string;
  readonly agentId: string;
  readonly channelId: string;
  readonly conversationId: string;
  readonly text: string;
  readonly location?: ClientLocation;
  readonly images?: readonly MobileImage[];
  readonly questionAnswers?: QuestionCardAnswers;
  readonly retryOf?: string;
  readonly resumable: true;
}

export type DeliveryBehavior = "steer" | "auto" | "followUp";

export interface EnqueueInputFrame {
  readonly type: "enqueue_input";
  readonly id: string;
  readonly inputId: string;
  readonly agentId: string;
  readonly channelId: string;
  readonly conversationId: string;
  readonly text: string;
  readonly images?: readonly MobileImage[];
  readonly behavior: DeliveryBehavior;
  readonly expectedActiveTurnId?: string;
}

export interface EditFollowUpFrame {
  readonly type: "edit_follow_up";
  readonly id: string;
  readonly conversationId: string;
  readonly inputId: string;
  readonly expectedRevision: number;
  readonly text: string;
  readonly images?: readonly MobileImage[];
}

export interface RemoveFollowUpFrame {
  readonly type: "remove_follow_up";
  readonly id: string;
  readonly conversationId: string;
  readonly inputId: string;
  readonly expectedRevision: number;
}

export interface ResumeFollowUpsFrame {
  readonly type: "resume_follow_ups";
  readonly id: string;
  readonly conversationId: string;
  readonly expectedQueueRevision: number;
}

export interface CancelFrame {
  readonly type: "cancel" | "cancel_step";
  readonly id: string;
}

export interface AnswerFrame {
  readonly type: "answer";
  readonly id: string;
  readonly questionId: string;
  readonly answer: string;
}

export interface BrowserViewStartFrame {
  readonly type: "browser_view_start";
  readonly id: string;
  readonly agentId: string;
  readonly conversationId: string;
  readonly maxWidth?: number;
}

export type BrowserViewInput =
  | {
      readonly kind: "pointer";
      readonly x: number;
      readonly y: number;
      readonly phase: "down" | "up" | "move";
      /** None for a move, and for a button without a name. */
      readonly button?: "left" | "middle" | "right";
    }
  | {
      readonly kind: "scroll";
      readonly x: number;
      readonly y: number;
      readonly dx: number;
      readonly dy: number;
    }
  | {
      readonly kind: "key";
      readonly key: string;
      readonly code: string;
      readonly phase: "down" | "up";
      readonly modifiers: number;
    }
  | { readonly kind: "text"; readonly text: string };

/** The live-view frames that a page builds itself and the main process only relays. */
export type RelayedClientFrame =
  | { readonly type: "browser_view_ack"; readonly id: string; readonly seq: number }
  | { readonly type: "browser_view_input"; readonly id: string; readonly input: BrowserViewInput }
  | { readonly type: "browser_view_stop"; readonly id: string };

/** Commands that the HQ acknowledges with a sequenced frame or refuses. */
export type PromiseCommandFrame =
  MessageFrame | EnqueueInputFrame | EditFollowUpFrame | RemoveFollowUpFrame | ResumeFollowUpsFrame;

export type MobileClientFrame =
  | HelloFrame
  | SubscribeConversationFrame
  | PromiseCommandFrame
  | CancelFrame
  | AnswerFrame
  | BrowserViewStartFrame
  | RelayedClientFrame;

// What the HQ writes.

export interface HelloAckFrame {
  readonly type: "hello_ack";
  readonly contractVersion: number;
}

export interface ConversationSubscribedFrame {
  readonly type: "conversation_subscribed";
  readonly id: string;
  readonly conversationId: string;
  readonly throughSeq: number;
}

export interface CommandRejectedFrame {
  readonly type: "command_rejected";
  readonly id: string;
  readonly code: MobileApiErrorCode;
  readonly error: string;
  readonly retryable: boolean;
  readonly conversationId?: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

interface RunKeys {
  readonly id: string;
  readonly conversationId: string;
  readonly runId: string;
  readonly segmentTurnId: string;
  readonly seq: number;
}

export interface AcceptedFrame extends RunKeys {
  readonly type: "accepted";
  readonly userMessageId: string;
  readonly assistantMessageId: string;
  readonly revision: number;
  readonly origin?: MessageOrigin;
  readonly kind?: ConversationKind;
  readonly requestId?: string;
  readonly retryOf?: string;
}

export interface EventFrame extends RunKeys {
  readonly type: "event";
  readonly event: MobileAgentEvent;
}

export interface DoneFrame extends RunKeys {
  readonly type: "done";
  readonly outcome: RunOutcome;
}

export interface ErrorFrame extends RunKeys {
  readonly type: "error";
  readonly error: string;
  readonly code?: MobileApiErrorCode;
  readonly retryable?: boolean;
  readonly providerFailure?: ProviderFailure;
}

interface InputKeys {
  readonly id: string;
  readonly conversationId: string;
  readonly seq: number;
  readonly queueRevision: number;
  readonly input: PendingInput;
}

export interface InputTransitionFrame extends InputKeys {
  readonly type: "input_accepted" | "input_updated" | "input_removed" | "input_failed";
}

export interface InputDeliveredFrame extends InputKeys {
  readonly type: "input_delivered";
  readonly runId: string;
  readonly segmentTurnId: string;
  readonly userMessageId: string;
  readonly assistantMessageId: string;
}

export interface QueueTransitionFrame {
  readonly type: "queue_paused" | "queue_resumed";
  readonly conversationId: string;
  readonly seq: number;
  readonly queueRevision: number;
  readonly queuePaused: boolean;
  readonly pendingFollowUpCount: number;
  readonly id?: string;
}

/** The frames of a conversation's one ordered stream. */
export type MobileSequencedFrame =
  | AcceptedFrame
  | EventFrame
  | DoneFrame
  | ErrorFrame
  | InputTransitionFrame
  | InputDeliveredFrame
  | QueueTransitionFrame;

export const MOBILE_SEQUENCED_FRAME_TYPES = [
  "accepted",
  "event",
  "done",
  "error",
  "input_accepted",
  "input_updated",
  "input_removed",
  "input_failed",
  "input_delivered",
  "queue_paused",
  "queue_resumed",
] as const satisfies readonly MobileSequencedFrame["type"][];

export interface BrowserSessionFrame {
  readonly type: "browser_session";
  readonly id: string;
  readonly agentId: string;
  readonly conversationId: string;
  readonly state: "open" | "closed";
  readonly profile?: string;
}

export interface SubagentProgressEvent {
  readonly type: "subagent_progress";
  readonly subagentId: string;
  readonly status: "running" | "waiting_input";
  readonly toolCallCount: number;
  readonly elapsedMs: number;
  readonly detail?: string;
  readonly question?: string;
}

export interface SubagentProgressFrame {
  readonly type: "subagent_progress";
  readonly id: string;
  readonly conversationId: string;
  readonly runId: string;
  readonly event: SubagentProgressEvent;
}

export type BrowserViewServerFrame =
  | {
      readonly type: "browser_view_started";
      readonly id: string;
      readonly width: number;
      readonly height: number;
      readonly url: string;
      readonly title: string;
      readonly control: BrowserViewControl;
    }
  | {
      readonly type: "browser_view_frame";
      readonly id: string;
      readonly seq: number;
      /** A JPEG picture in Base64. */
      readonly data: string;
      readonly width: number;
      readonly height: number;
    }
  | {
      readonly type: "browser_view_state";
      readonly id: string;
      readonly url: string;
      readonly title: string;
      readonly control: BrowserViewControl;
      readonly dialog?: string;
    }
  | {
      readonly type: "browser_view_stopped";
      readonly id: string;
      readonly reason: OneOf<typeof BROWSER_VIEW_STOP_REASONS>;
    }
  | {
      readonly type: "browser_view_error";
      readonly id: string;
      readonly code: OneOf<typeof BROWSER_VIEW_ERROR_CODES>;
      readonly error: string;
    };

export interface VoiceFrame {
  readonly type:
    | "voice_state"
    | "voice_transcript"
    | "voice_error"
    | "voice_stopped"
    | "voice_speech";
  readonly id: string;
  readonly [field: string]: unknown;
}

export type MobileServerFrame =
  | HelloAckFrame
  | ConversationSubscribedFrame
  | CommandRejectedFrame
  | MobileSequencedFrame
  | BrowserSessionFrame
  | SubagentProgressFrame
  | BrowserViewServerFrame
  | VoiceFrame;
