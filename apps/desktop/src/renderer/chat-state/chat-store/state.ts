import type { DeliveryBehavior } from "../../../shared/chat-commands.ts";
import type {
  BrowserSessionFrame,
  MobileImage,
  MobileSequencedFrame,
  QuestionCardAnswers,
  SubagentProgressFrame,
} from "../../../shared/chat-frames.ts";
import type {
  CommandIssue,
  ConnectionIssue,
  ConversationInvalidation,
  ConversationListResult,
  ConversationSummary,
  MobileEffort,
  SubagentEntry,
} from "../../../shared/conversations.ts";
import type { ChatRefusal } from "../archive.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import type { ConversationProjection } from "../projection/model.ts";

export interface ChatState extends ConversationRecords {
  /** Running ones first, then the latest change first. */
  readonly conversations: readonly ConversationSummary[];
  readonly nextConversationCursor: string | null;
  /**
   * By agent: where those of its chats go on that were read for it. Null at the end, undefined while they
   * are read, and empty where that failed.
   */
  readonly agentCursors: Readonly<Record<string, string | null | undefined>>;
  readonly conversationAuthority: ConversationListResult["authority"];
  readonly gatewayOnline: boolean;
  readonly selectedKey: ConversationKey | null;
  readonly openTabKeys: readonly ConversationKey[];
  /** What the last page knew of the chats that were open or written in: they may be gone since. */
  readonly leftChats: readonly KnownChat[];
  readonly unreadConversations: ReadonlySet<ConversationKey>;
  /** The newest change that a list has told of; null until one has told what is old. */
  readonly heardUntil: string | null;
  /** Grows with every first page of the list. */
  readonly conversationListGeneration: number;
  /** Why the first list of chats didn't come, until one does. */
  readonly listFailure: string | null;
  /** Why the chat that the user asked for isn't the one on show: it is gone, or none was made. */
  readonly selectionFailure: string | null;
  /** The chat that went for good last, and whether the user has deleted it here. */
  readonly lastRemoval: {
    readonly key: ConversationKey;
    readonly chat: KnownChat | undefined;
    readonly isOwn: boolean;
  } | null;
  readonly connectionIssue: ConnectionIssue | null;
  readonly mainChatSurfaceActive: boolean;
  /** Grows with every claim to the selection, and as the chat screen comes and goes. */
  readonly mainChatSelectionGeneration: MainChatReservation;
  /** The new chat that was asked for and isn't there yet, with its claim. */
  readonly comingChat: {
    readonly key: ConversationKey;
    readonly reservation: MainChatReservation;
    /** The next message asks for it again. */
    readonly isRefused: boolean;
  } | null;
  /** The chat that was there last for a key of a coming one. */
  readonly lastMade: { readonly key: ConversationKey; readonly chat: ConversationSummary } | null;
  /** The selected conversation's own sub-agents, in the HQ's order. */
  readonly subagents: readonly SubagentEntry[];
  /** How the last read of that list ended; null until one has. */
  readonly subagentsRead: { readonly error: string | null } | null;
  readonly subagentUi: Readonly<Record<string, SubagentUiState>>;
}

/** A title may repeat what was said, and isn't kept beyond its chat. */
export type KnownChat = Pick<ConversationSummary, "id" | "agentId" | "agentName"> & {
  readonly title?: string;
};

type PerConversation<T> = Readonly<Record<ConversationKey, T>>;

/** What the store keeps for single conversations: it goes when they do. */
export interface ConversationRecords {
  /** "Working": the last turn that this window sent, until it settles. */
  readonly localTurnIds: PerConversation<string>;
  /** Whether its agent has a browser open. */
  readonly browserSessions: PerConversation<boolean>;
  readonly openErrorByConversation: PerConversation<string>;
  /** Those of the last closed conversations stay, to show at once when they are opened again. */
  readonly projections: PerConversation<ConversationProjection>;
  readonly subscribedConversations: PerConversation<true>;
  readonly openingPromiseByConversation: PerConversation<Promise<void>>;
  /** How often the projection has been read; only the conversation's removal takes it away. */
  readonly projectionEpochByConversation: PerConversation<number>;
  readonly conversationOwnersByConversation: PerConversation<readonly ConversationOwnerId[]>;
  /** By turn id, or that of a request to a sub-agent: what the conversation doesn't show yet as sent. */
  readonly ordinarySendIntentsByConversation: PerConversation<Readonly<Record<string, SendIntent>>>;
  /** By dispatch token: stops and answers that the HQ may still refuse. */
  readonly pendingLegacyCommandsByConversation: PerConversation<
    Readonly<Record<string, OneWayCommand>>
  >;
  readonly commandIssuesByConversation: PerConversation<CommandIssue>;
  /** By question id. */
  readonly answerAttemptsByConversation: PerConversation<Readonly<Record<string, AnswerAttempt>>>;
}

/** Who holds a conversation open. */
export type ConversationOwnerId =
  | "main-chat"
  | "message-box"
  | "command"
  | "stop"
  | "office"
  | `steer:${string}`
  | `subagent-live:${string}`
  | `needs-you:${string}`;

export interface SentMessage {
  readonly text: string;
  readonly images?: readonly MobileImage[] | undefined;
  readonly questionAnswers?: QuestionCardAnswers | undefined;
  /** The failed run that it is to take the place of. */
  readonly retryOf?: string;
}

export interface SendIntent extends SentMessage {
  readonly turnId: string;
  readonly submittedAt: string;
  /** Set when the HQ has the message but the page could no longer put it in its place. */
  readonly acceptedByHq?: true;
}

export interface OneWayCommand {
  readonly runId: string;
  readonly kind: CommandIssue["kind"];
  readonly questionId?: string;
}

export interface AnswerAttempt {
  readonly runId: string;
  readonly questionId: string;
  readonly answer: string;
  readonly state: "pending" | "rejected" | "ended";
}

export interface SubagentUiState {
  readonly expanded: boolean;
  readonly groupCollapsed: boolean;
  readonly notice: string | null;
  /** The message that is on its way. */
  readonly sending: string | null;
}

/** A claim to the main chat's selection; the latest one wins. */
export type MainChatReservation = number;

export type ArchiveSource = "sidebar_button" | "menu" | "shortcut";
export type RestoreSource = "sidebar_button" | "menu" | "undo" | "bar";

/** An action that fails rejects with an error whose message is meant for the user. */
export interface ChatActions {
  loadConversations(): Promise<void>;
  loadMoreConversations(): Promise<void>;
  /** Keeps the agent's chats at hand, also where those of others fill the list. The answer ends it. */
  followChatsOf(agentId: string): () => void;
  loadOlderChatsOf(agentId: string): Promise<void>;
  ensureConversation(key: ConversationKey): Promise<ConversationSummary | null>;
  /** Brings those into the list that it doesn't reach. */
  findChats(keys: readonly ConversationKey[]): Promise<void>;

  openConversation(key: ConversationKey, owner: ConversationOwnerId): Promise<void>;
  closeConversation(key: ConversationKey, owner: ConversationOwnerId): Promise<void>;
  loadOlderMessages(key: ConversationKey): Promise<"loaded" | "stale" | "superseded">;
  retryReconnect(key?: ConversationKey): void;

  reserveMainChatSelection(): MainChatReservation;
  selectConversation(key: ConversationKey, reservation?: MainChatReservation): Promise<void>;
  /** The chat screen calls it when it mounts, and the answer when it unmounts. */
  retainMainChatSurface(): () => void;
  dismissSelectionFailure(): void;
  closeTab(key: ConversationKey): void;

  createConversation(agentId: string): Promise<ConversationSummary>;
  /** Makes the chat that the key stands for, and shows it where that is on show. */
  makeConversation(comingKey: ConversationKey): Promise<ConversationSummary>;
  renameConversation(key: ConversationKey, title: string): Promise<void>;
  setConversationEffort(key: ConversationKey, effort: MobileEffort | null): Promise<void>;
  deleteConversation(key: ConversationKey): Promise<void>;
  /** Resolves with the sentence of a refusal, or null. */
  archiveConversation(key: ConversationKey, source: ArchiveSource): Promise<ChatRefusal | null>;
  restoreConversation(key: ConversationKey, source: RestoreSource): Promise<ChatRefusal | null>;

  /** The outbox gives a turn id, by which it looks for the message later. */
  sendMessage(key: ConversationKey, message: SentMessage, turnId?: string): Promise<void>;
  enqueueInput(key: ConversationKey, input: NewInput): Promise<void>;
  editFollowUp(
    key: ConversationKey,
    inputId: string,
    expectedRevision: number,
    text: string,
    images?: readonly MobileImage[],
  ): Promise<void>;
  removeFollowUp(key: ConversationKey, inputId: string, expectedRevision: number): Promise<void>;
  resumeFollowUps(key: ConversationKey): Promise<void>;
  cancelMessage(key: ConversationKey): void;
  /** Now or never: false when no run is active, or the HQ can't be told in this moment. */
  cancelStep(key: ConversationKey): boolean;
  answerQuestion(key: ConversationKey, questionId: string, answer: string): void;
  clearCommandIssue(key: ConversationKey): void;

  applyFrame(frame: MobileSequencedFrame): Promise<void>;
  applyBrowserSession(session: Pick<BrowserSessionFrame, "conversationId" | "state">): void;
  applySubagentProgress(frame: SubagentProgressFrame): void;
  handleCommandIssue(issue: CommandIssue): void;
  handleConnectionIssue(issue: ConnectionIssue): void;
  invalidateConversation(invalidation: ConversationInvalidation): Promise<void>;

  refreshSubagents(): Promise<void>;
  subscribeSubagent(subagentId: string): void;
  unsubscribeSubagent(subagentId: string): void;
  isSubagentSubscribed(subagentId: string): boolean;
  /** Takes away why the conversation of one on show could not be opened, and tries again. */
  loadSubagentTranscript(subagentId: string): Promise<void>;
  stopSubagent(subagentId: string): Promise<void>;
  /** True when the HQ took the message. */
  resumeSubagent(
    subagentId: string,
    message: string,
    options?: { readonly answering?: boolean },
  ): Promise<boolean>;
  toggleSubagent(subagentId: string): void;
  toggleSubagentGroup(anchorSubagentId: string): void;
  dismissSubagentNotice(subagentId: string): void;
}

/** With its ids: the outbox may have to send the very same command again. */
export interface NewInput {
  readonly behavior: DeliveryBehavior;
  readonly inputId: string;
  readonly commandId: string;
  readonly activeTurnId: string | null;
  readonly text: string;
  readonly images: readonly MobileImage[];
}

export type ChatStore = ChatState & ChatActions;

export const noConversationRecords: ConversationRecords = {
  localTurnIds: {},
  browserSessions: {},
  openErrorByConversation: {},
  projections: {},
  subscribedConversations: {},
  openingPromiseByConversation: {},
  projectionEpochByConversation: {},
  conversationOwnersByConversation: {},
  ordinarySendIntentsByConversation: {},
  pendingLegacyCommandsByConversation: {},
  commandIssuesByConversation: {},
  answerAttemptsByConversation: {},
};

export const initialChatState: ChatState = {
  ...noConversationRecords,
  conversations: [],
  nextConversationCursor: null,
  agentCursors: {},
  conversationAuthority: "unresolved",
  gatewayOnline: false,
  selectedKey: null,
  openTabKeys: [],
  leftChats: [],
  unreadConversations: new Set(),
  heardUntil: null,
  conversationListGeneration: 0,
  listFailure: null,
  selectionFailure: null,
  lastRemoval: null,
  connectionIssue: null,
  mainChatSurfaceActive: false,
  mainChatSelectionGeneration: 0,
  comingChat: null,
  lastMade: null,
  subagents: [],
  subagentsRead: null,
  subagentUi: {},
};
