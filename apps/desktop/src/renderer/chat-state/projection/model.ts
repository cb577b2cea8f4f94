import type { PendingInput } from "../../../shared/chat-frames.ts";
import type { ConversationMessage, ConversationSummary } from "../../../shared/conversations.ts";

/** One conversation as the page shows it: made from a bootstrap, advanced frame by frame. */
export interface ConversationProjection {
  readonly conversation: ProjectedConversation;
  /** Also what the HQ hasn't stored yet: a message on its way, and a reply from its first word on. */
  readonly messages: ReadonlyMap<string, ConversationMessage>;
  /** Null once the oldest message is loaded. */
  readonly nextCursor: string | null;
  /** Every steer and follow-up known, removed and delivered ones included. */
  readonly inputs: ReadonlyMap<string, PendingInput>;
  /** What the transcript shows, from top to bottom. */
  readonly timeline: readonly TimelineEntry[];
  readonly queuePaused: boolean;
  readonly queueRevision: number;
  readonly lastAppliedSeq: number;
  /** By run: the user's message that began it. The HQ names it before it can be read. */
  readonly firstMessageIds: ReadonlyMap<string, string>;
}

/** Without what the projection itself knows better. */
export type ProjectedConversation = Omit<
  ConversationSummary,
  "lastSeq" | "pendingCount" | "pendingScheduling" | "queueRevision"
>;

export type TimelineEntry =
  | { readonly kind: "message"; readonly messageId: string }
  | { readonly kind: "input"; readonly inputId: string; readonly userMessageId?: string };

/** The place of a message that the HQ hasn't numbered yet: after all others. */
export const UNPLACED_ORDINAL = Number.MAX_SAFE_INTEGER;

/** The user's message from the moment of sending until the HQ has named it. */
export const optimisticMessageId = (turnId: string): string => `optimistic:${turnId}`;
