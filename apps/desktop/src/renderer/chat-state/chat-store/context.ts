import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import type {
  ConnectionIssue,
  ConversationBootstrap,
  ConversationSummary,
} from "../../../shared/conversations.ts";
import type { Track } from "../../lib/usage.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import type { ConversationEntries } from "./conversation-records.ts";
import type { ChatState, ChatStore } from "./state.ts";

export type ChatApi = Pick<
  BridgeApi,
  Extract<keyof BridgeApi, `chat${string}` | `subagent${string}`>
>;

export interface ChatDependencies {
  readonly chat: ChatApi;
  readonly now: () => number;
  /** Runs something once after a while; the answer calls it off. */
  readonly after: (delayMs: number, run: () => void) => () => void;
  /** Runs something before the page is drawn next, or soon when it isn't drawn at all. */
  readonly beforeNextFrame: (run: () => void) => void;
  readonly randomId: () => string;
  readonly track: Track;
  /** Stores that hold more about a conversation and read it again when it changed. */
  readonly followers: () => readonly {
    refreshAll(): void;
    refreshForConversation(conversationId: string): void;
  }[];
}

/** What the files of the chat store share. */
export interface ChatContext extends ChatDependencies {
  readonly get: () => ChatStore;
  readonly set: (change: Partial<ChatState> | ((state: ChatStore) => Partial<ChatState>)) => void;
  /** Changes what the store keeps for one conversation. */
  readonly change: (
    key: ConversationKey,
    entries: ConversationEntries | ((state: ChatStore) => ConversationEntries),
  ) => void;
  /** What the user is deleting or archiving here: that it goes is no news, and nothing begins in it. */
  readonly leaving: Set<ConversationKey>;
  /** Operations that only the store itself uses. */
  readonly inner: InnerOperations;
}

export interface InnerOperations {
  // Lists
  whenFirstPageRead(): Promise<void>;
  /** What the next first page doesn't reach is to be read again. */
  noteMissedNews(): void;
  /** Takes in what the HQ says of conversations: row, open projection, unread mark, "working". */
  reconcile(...summaries: readonly ConversationSummary[]): void;
  handleApiError(error: unknown): void;

  // Single chats
  /** What the HQ says of a conversation now; it is still to be taken in. */
  ask(key: ConversationKey): Promise<ConversationSummary | null>;
  refreshSummary(key: ConversationKey): Promise<void>;
  /** The same for many rows, a few at a time. */
  readAgain(rows: readonly ConversationSummary[]): void;
  /** Those of the open tabs that the list doesn't hold. */
  findOpenOnes(): void;
  /** After a revision conflict: takes the HQ's copy in and gives its revision. */
  adoptConflict(key: ConversationKey, error: unknown): number | null;

  // Sure reads
  /**
   * Reads what nothing else would ask for again. Fails with the first try; the next ones follow by
   * themselves, for all that failed under the same name.
   */
  readSurely(name: string, read: () => Promise<unknown>): Promise<void>;

  // Unread
  /** Before these rows are taken in: runs without news may have followed others with some. */
  lookBehindQuietRuns(incoming: readonly ConversationSummary[]): void;

  // Opening
  /** A chat that is being opened has no link yet: its command waits, wherever the user is by then. */
  onceOpen<Answer>(key: ConversationKey, send: () => Answer | Promise<Answer>): Promise<Answer>;
  isHeld(key: ConversationKey): boolean;
  /** Answers whether the conversation has stayed open, and was neither opened anew nor purged. */
  whileOpen(key: ConversationKey): () => boolean;
  /** Opens a conversation again that owners hold without a live link; false where there is none. */
  reopenForOwners(key: ConversationKey): Promise<boolean>;
  purgeConversation(key: ConversationKey): void;
  /** Whether it was purged: an answer that still tells of it is late. */
  isGone(key: ConversationKey): boolean;

  // Reading
  /** With the older messages that are there already, and the frames that are newer than the read. */
  installBootstrap(
    key: ConversationKey,
    bootstrap: ConversationBootstrap,
    preserveOlder: boolean,
    newerFrames?: readonly MobileSequencedFrame[],
  ): void;
  /** After a gap, and when asked to resubscribe, the frames that follow are asked for again too. */
  refreshProjection(
    key: ConversationKey,
    options?: { resubscribe?: boolean; hasGap?: boolean },
  ): Promise<void>;
  /** The end of the reading that is under way now, which may be from before what is told next. */
  readingEnd(key: ConversationKey): Promise<void> | undefined;
  /** Frames that were applied: a read that is under way may not hold them yet. */
  noteApplied(key: ConversationKey, frames: readonly MobileSequencedFrame[]): void;

  // Reopening
  scheduleReopen(issue: ConnectionIssue, delayHintMs?: number): void;
  cancelReopen(key: ConversationKey): void;
  /** An opening has failed: it is tried again, or the user is told why not. */
  recoverOpening(key: ConversationKey, error: unknown): void;
  showConnectionIssue(issue: ConnectionIssue): void;
  hasGivenUp(key: ConversationKey): boolean;
  clearConnectionIssueFor(key: ConversationKey): void;
  resumeOpenConversations(): Promise<void>;

  // Frames
  /** Applies what waits for the next animation frame. */
  flushFrames(): void;

  // Sub-agents
  clearSubagents(): void;
}
