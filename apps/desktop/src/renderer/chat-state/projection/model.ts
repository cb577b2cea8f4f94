import type { MobileAgentEvent, PendingInput } from "../../../shared/chat-frames.ts";
import type { ConversationMessage, ConversationSummary } from "../../../shared/conversations.ts";

/** One conversation as the page shows it: made from a bootstrap, advanced frame by frame. */
export interface ConversationProjection {
  readonly conversation: ProjectedConversation;
  readonly messages: ReadonlyMap<string, ConversationMessage>;
  /** Null once the oldest message is loaded. */
  readonly nextCursor: string | null;
  /** Every steer and follow-up known, removed and delivered ones included. */
  readonly inputs: ReadonlyMap<string, PendingInput>;
  /** The follow-ups that wait, in the order of their delivery. */
  readonly queueOrder: readonly string[];
  /** What the transcript shows, from top to bottom. */
  readonly timeline: readonly TimelineEntry[];
  /** Every reply by the id of its message, finished ones included. */
  readonly liveSegments: ReadonlyMap<string, LiveSegment>;
  readonly queuePaused: boolean;
  readonly queueRevision: number;
  readonly lastAppliedSeq: number;
  readonly identityBridges: IdentityBridges;
}

/** Without what the projection itself knows better. */
export type ProjectedConversation = Omit<
  ConversationSummary,
  "lastSeq" | "pendingCount" | "pendingScheduling" | "queueRevision"
>;

export type TimelineEntry =
  | { readonly kind: "message"; readonly messageId: string }
  | { readonly kind: "input"; readonly inputId: string; readonly userMessageId?: string }
  | AssistantSegmentEntry;

export interface AssistantSegmentEntry {
  readonly kind: "assistant_segment";
  readonly assistantMessageId: string;
  readonly runId: string;
  readonly segmentTurnId: string;
}

export interface LiveSegment {
  readonly assistantMessageId: string;
  readonly runId: string;
  readonly segmentTurnId: string;
  readonly events: readonly MobileAgentEvent[];
  readonly status: SegmentStatus;
}

export type SegmentStatus = "streaming" | "completed" | "cancelled" | "interrupted" | "failed";

/** Ties the ids that the page learns early to the ids that the HQ hands out later. */
export interface IdentityBridges {
  readonly userMessageIdByRunId: ReadonlyMap<string, string>;
  readonly userMessageIdByInputId: ReadonlyMap<string, string>;
  readonly assistantMessageIdBySegmentTurnId: ReadonlyMap<string, string>;
  readonly assistantMessageIdByInputId: ReadonlyMap<string, string>;
}

/** The place of a message that the HQ hasn't numbered yet: after all others. */
export const UNPLACED_ORDINAL = Number.MAX_SAFE_INTEGER;

/** The user's message from the moment of sending until the HQ has named it. */
export const optimisticMessageId = (turnId: string): string => `optimistic:${turnId}`;

/** A reply whose message the HQ hasn't named yet. */
export const optimisticReplyId = (segmentTurnId: string): string =>
  `optimistic-assistant:${segmentTurnId}`;
