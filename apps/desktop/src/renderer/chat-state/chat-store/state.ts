import type {
  BrowserSessionFrame,
  DeliveryBehavior,
  MobileImage,
  MobileSequencedFrame,
  PendingInput,
  QuestionCardAnswers,
  SubagentProgressFrame,
} from "../../../shared/chat-frames.ts";
import type {
  CommandIssue,
  ConnectionIssue,
  ConversationInvalidation,
  ConversationListResult,
  ConversationMessage,
  ConversationRef,
  ConversationSummary,
  MobileEffort,
  SubagentEntry,
} from "../../../shared/conversations.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import type { ConversationProjection } from "../projection/model.ts";

type PerConversation<T> = Readonly<Record<ConversationKey, T>>;

export interface ChatState {
  /** Running ones first, then the latest change first. */
  readonly conversations: readonly ConversationSummary[];
  readonly nextConversationCursor: string | null;
  readonly conversationAuthority: ConversationListResult["authority"];
  readonly gatewayOnline: boolean;
  readonly selectedConversationRef: ConversationRef | null;
  readonly openTabKeys: readonly ConversationKey[];
  /** The last turn that this window sent, until it settles. */
  readonly localTurnIds: PerConversation<string>;
  /** "Working": from a local send until its run settles. */
  readonly sending: PerConversation<boolean>;
  readonly unreadConversations: ReadonlySet<ConversationKey>;
  /** Grows with every first page of the list. */
  readonly conversationListGeneration: number;
  readonly browserSessions: PerConversation<BrowserSessionState>;
  /** The one-line notice while no chat is on show: offline, reconnecting. */
  readonly conversationError: string | null;
  /** Why the chat that the user asked for isn't the one on show: it is gone, or none was made. */
  readonly selectionFailure: string | null;
  readonly openErrorByConversation: PerConversation<string>;
  readonly connectionIssue: ConnectionIssue | null;
  /** Stay when the conversation is closed, so that it shows at once when it is opened again. */
  readonly projections: PerConversation<ConversationProjection>;
  readonly subscribedConversations: PerConversation<ConversationRef>;
  readonly openingPromiseByConversation: PerConversation<Promise<void>>;
  readonly openGenerationByConversation: PerConversation<number>;
  readonly projectionEpochByConversation: PerConversation<number>;
  readonly conversationOwnersByConversation: PerConversation<readonly ConversationOwnerId[]>;
  /** By turn id: sends whose acceptance the page hasn't reconciled yet. */
  readonly ordinarySendIntentsByConversation: PerConversation<Readonly<Record<string, SendIntent>>>;
  /** By dispatch token: stops and answers that the HQ may still refuse. */
  readonly pendingLegacyCommandsByConversation: PerConversation<
    Readonly<Record<string, LegacyCommand>>
  >;
  readonly commandIssuesByConversation: PerConversation<CommandIssue>;
  /** By question id. */
  readonly answerAttemptsByConversation: PerConversation<Readonly<Record<string, AnswerAttempt>>>;
  readonly mainChatSurfaceGeneration: number;
  readonly mainChatSurfaceActive: boolean;
  readonly mainChatSelectionGeneration: number;
  /** The selected conversation's own sub-agents, in the HQ's order. */
  readonly subagents: readonly SubagentEntry[];
  /** How the last read of that list ended; null until one has. */
  readonly subagentsRead: { readonly error: string | null } | null;
  readonly subagentUi: Readonly<Record<string, SubagentUiState>>;
}

/** Who holds a conversation open. */
export type ConversationOwnerId =
  "main-chat" | "office" | `subagent-live:${string}` | `needs-you:${string}`;

export interface BrowserSessionState {
  readonly open: boolean;
  readonly profile?: string;
}

export interface SendIntent {
  readonly turnId: string;
  readonly text: string;
  readonly images?: readonly MobileImage[];
  readonly questionAnswers?: QuestionCardAnswers;
  readonly submittedAt: string;
  readonly draftRevision: number;
  /** Set when the HQ has the message but the page could no longer put it in its place. */
  readonly acceptedByHq?: true;
}

export interface LegacyCommand {
  readonly localDispatchToken: string;
  readonly wireCommandId: string;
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
  readonly transcriptLoaded: boolean;
  readonly notice: string | null;
  readonly sending: boolean;
  readonly transcript?: readonly SubagentMessage[];
}

export type SubagentMessage = Pick<
  ConversationMessage,
  | "id"
  | "conversationId"
  | "turnId"
  | "ordinal"
  | "role"
  | "status"
  | "origin"
  | "content"
  | "createdAt"
  | "updatedAt"
>;

/** A claim to the main chat's selection; whoever reserves later wins. */
export interface MainChatReservation {
  readonly surfaceGeneration: number;
  readonly selectionGeneration: number;
}

export type ArchiveSource = "sidebar_button" | "menu" | "shortcut";
export type RestoreSource = "sidebar_button" | "menu" | "undo" | "bar";

/** An action that fails rejects with an error whose message is meant for the user. */
export interface ChatActions {
  loadConversations(): Promise<void>;
  loadMoreConversations(): Promise<void>;
  ensureConversation(ref: ConversationRef): Promise<ConversationSummary | null>;

  openConversation(ref: ConversationRef, owner: ConversationOwnerId): Promise<void>;
  closeConversation(ref: ConversationRef, owner: ConversationOwnerId): Promise<void>;
  loadOlderMessages(ref: ConversationRef): Promise<"loaded" | "stale" | "superseded">;
  retryReconnect(ref?: ConversationRef): void;

  reserveMainChatSelection(): MainChatReservation;
  selectConversation(ref: ConversationRef, reservation?: MainChatReservation): Promise<void>;
  /** The chat screen calls it when it mounts, and the answer when it unmounts. */
  retainMainChatSurface(): () => void;
  dismissSelectionFailure(): void;
  openTab(ref: ConversationRef): void;
  closeTab(key: ConversationKey): void;

  createConversation(
    agentId: string,
    reservation?: MainChatReservation,
  ): Promise<ConversationSummary>;
  renameConversation(ref: ConversationRef, title: string): Promise<void>;
  setConversationEffort(ref: ConversationRef, effort: MobileEffort | null): Promise<void>;
  deleteConversation(ref: ConversationRef): Promise<void>;
  /** Resolves with the sentence of a refusal, or null. */
  archiveConversation(ref: ConversationRef, source: ArchiveSource): Promise<string | null>;
  restoreConversation(ref: ConversationRef, source: RestoreSource): Promise<string | null>;

  sendMessage(
    ref: ConversationRef,
    text: string,
    images?: readonly MobileImage[],
    draftRevision?: number,
    questionAnswers?: QuestionCardAnswers,
    retryOf?: string,
  ): Promise<void>;
  enqueueInput(ref: ConversationRef, input: NewInput): Promise<PendingInput>;
  editFollowUp(
    ref: ConversationRef,
    inputId: string,
    expectedRevision: number,
    text: string,
    images?: readonly MobileImage[],
  ): Promise<PendingInput>;
  removeFollowUp(ref: ConversationRef, inputId: string, expectedRevision: number): Promise<void>;
  resumeFollowUps(ref: ConversationRef): Promise<void>;
  cancelMessage(ref: ConversationRef): void;
  /** False when no run is active. */
  cancelStep(ref: ConversationRef): boolean;
  answerQuestion(ref: ConversationRef, questionId: string, answer: string): void;
  clearCommandIssue(ref: ConversationRef): void;

  applyFrame(frame: MobileSequencedFrame): Promise<void>;
  applyBrowserSession(frame: BrowserSessionFrame): void;
  markBrowserSessionClosed(ref: ConversationRef): void;
  applySubagentProgress(frame: SubagentProgressFrame): void;
  handleCommandIssue(issue: CommandIssue): void;
  handleConnectionIssue(issue: ConnectionIssue): void;
  invalidateConversation(invalidation: ConversationInvalidation): Promise<void>;

  refreshSubagents(): Promise<void>;
  subscribeSubagent(subagentId: string): void;
  unsubscribeSubagent(subagentId: string): void;
  isSubagentSubscribed(subagentId: string): boolean;
  markSubagentWatchLost(subagentId: string): void;
  loadSubagentTranscript(subagentId: string, force?: boolean): Promise<void>;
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

export interface NewInput {
  readonly behavior: DeliveryBehavior;
  readonly text: string;
  readonly images?: readonly MobileImage[];
}

export type ChatStore = ChatState & ChatActions;

export const initialChatState: ChatState = {
  conversations: [],
  nextConversationCursor: null,
  conversationAuthority: "unresolved",
  gatewayOnline: false,
  selectedConversationRef: null,
  openTabKeys: [],
  localTurnIds: {},
  sending: {},
  unreadConversations: new Set(),
  conversationListGeneration: 0,
  browserSessions: {},
  conversationError: null,
  selectionFailure: null,
  openErrorByConversation: {},
  connectionIssue: null,
  projections: {},
  subscribedConversations: {},
  openingPromiseByConversation: {},
  openGenerationByConversation: {},
  projectionEpochByConversation: {},
  conversationOwnersByConversation: {},
  ordinarySendIntentsByConversation: {},
  pendingLegacyCommandsByConversation: {},
  commandIssuesByConversation: {},
  answerAttemptsByConversation: {},
  mainChatSurfaceGeneration: 0,
  mainChatSurfaceActive: false,
  mainChatSelectionGeneration: 0,
  subagents: [],
  subagentsRead: null,
  subagentUi: {},
};
