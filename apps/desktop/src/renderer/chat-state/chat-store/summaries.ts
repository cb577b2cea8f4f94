import { compareText } from "../../../shared/compare.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { reuse } from "../../lib/reuse.ts";
import { withoutKey } from "../../lib/without.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import type { ConversationProjection, ProjectedConversation } from "../projection/model.ts";
import { newestReply } from "../projection/replies.ts";
import { holdsUnsent } from "../unsent.ts";
import type { ChatState, KnownChat, SendIntent } from "./state.ts";

export type Summaries = readonly ConversationSummary[];

/** Running ones first, then the latest change first. */
const sortConversations = (conversations: Summaries): Summaries =>
  conversations.toSorted(
    (a, b) =>
      Number(b.status === "running") - Number(a.status === "running") ||
      compareText(b.updatedAt, a.updatedAt) ||
      compareText(b.id, a.id),
  );

const byKey = (summaries: Summaries): Map<ConversationKey, ConversationSummary> =>
  new Map(summaries.map((summary) => [summary.id, summary]));

/**
 * Of two copies the newer one stays, also when the other was read after it: an HQ may tell of a run's
 * end before its list knows of that. Of two equally new ones it is the one that has just been read.
 */
const newer = (
  known: ConversationSummary | undefined,
  read: ConversationSummary,
): ConversationSummary => (known && known.revision > read.revision ? known : reuse(known, read));

export function mergeConversations(current: Summaries, incoming: Summaries): Summaries {
  const merged = byKey(current);
  for (const summary of incoming) {
    merged.set(summary.id, newer(merged.get(summary.id), summary));
  }
  return sortConversations([...merged.values()]);
}

/** A first page replaces the whole list; a row that has changed since keeps its change. */
export function reconcileFirstPage(current: Summaries, incoming: Summaries): Summaries {
  const known = byKey(current);
  return sortConversations(incoming.map((summary) => newer(known.get(summary.id), summary)));
}

/** A conversation's row in the list, if that reaches so far. */
export const rowOf = (
  { conversations }: Pick<ChatState, "conversations">,
  key: ConversationKey,
): ConversationSummary | undefined => conversations.find((summary) => summary.id === key);

export const isIdle = ({
  status,
  activeTurnId,
}: Pick<RunState, "status" | "activeTurnId">): boolean =>
  status !== "running" && activeTurnId === null;

/** What tells whether a conversation's run has ended. */
export type RunState = Pick<ConversationSummary, "id" | "status" | "activeTurnId" | "revision">;

/** Ends "working" where a summary shows that this window's last run is over. */
export function withRunsSettled(
  state: Pick<
    ChatState,
    "conversations" | "projections" | "localTurnIds" | "ordinarySendIntentsByConversation"
  >,
  incoming: readonly RunState[],
): Pick<ChatState, "localTurnIds"> {
  const isOver = (summary: RunState) => {
    const intents = state.ordinarySendIntentsByConversation[summary.id];
    return (
      isIdle(summary) &&
      summary.revision >= (summaryOf(state, summary.id)?.revision ?? 0) &&
      !isUnacceptedSend(intents?.[state.localTurnIds[summary.id] ?? ""])
    );
  };
  return {
    localTurnIds: incoming
      .filter((summary) => summary.id in state.localTurnIds && isOver(summary))
      .map(({ id }) => id)
      .reduce(withoutKey, state.localTurnIds),
  };
}

export const isUnacceptedSend = (intent: SendIntent | undefined): boolean =>
  intent !== undefined && !intent.acceptedByHq;

/** A conversation's summary: that of its projection, unless its row has heard of a later change. */
export function summaryOf(
  state: Pick<ChatState, "conversations" | "projections">,
  key: ConversationKey,
): ProjectedConversation | undefined {
  const open = state.projections[key]?.conversation;
  const row = rowOf(state, key);
  return open && open.revision >= (row?.revision ?? 0) ? open : row;
}

/** The page has heard more of the conversation than this summary tells. */
export const isBehind = (
  state: Pick<ChatState, "conversations" | "projections">,
  read: ConversationSummary,
): boolean => read.revision < (summaryOf(state, read.id)?.revision ?? 0);

/** Also of one that went while the application was closed. */
export const knownChat = (state: ChatState, key: ConversationKey): KnownChat | undefined =>
  summaryOf(state, key) ?? state.leftChats.find((chat) => chat.id === key);

/** Nothing that is known of a conversation counts for newer than this summary. */
export function withRevisionOf(
  summary: ConversationSummary,
  { conversations, projections }: Pick<ChatState, "conversations" | "projections">,
): Pick<ChatState, "conversations" | "projections"> {
  const { id, revision } = summary;
  const open = projections[id];
  return {
    conversations: conversations.map((row) => (row.id === id ? { ...row, revision } : row)),
    projections: open
      ? { ...projections, [id]: { ...open, conversation: { ...open.conversation, revision } } }
      : projections,
  };
}

/** A row follows what the frames tell of the run; the very same list when it does already. */
export function mirrorProjectionSummary(
  conversations: Summaries,
  run: RunState & Partial<Pick<ConversationSummary, "lastSeq">>,
): Summaries {
  const { status, activeTurnId, revision } = run;
  const place = conversations.findIndex((summary) => summary.id === run.id);
  const row = conversations[place];
  if (!row) return conversations;
  // Some frames follow the end of a run: whoever leaves the chat then has seen them.
  const isSeenFurther = isIdle(run) && (run.lastSeq ?? 0) > row.lastSeq;
  const isSame = row.status === status && row.activeTurnId === activeTurnId;
  if (isSame && row.revision >= revision && !isSeenFurther) return conversations;
  // Frames that are still catching up don't bring back a run that the row has seen end.
  if (isIdle(row) && row.revision > revision) return conversations;
  const mirrored = { ...row, ...run, revision: Math.max(row.revision, revision) };
  return sortConversations(conversations.with(place, mirrored));
}

/** Untouched since it was created: it is used in place of a new one, and lists leave it out. */
export const isUnusedConversation = (summary: ConversationSummary): boolean =>
  (summary.kind ?? "user") === "user" &&
  summary.status === "idle" &&
  summary.activeTurnId === null &&
  summary.lastSeq === 0 &&
  summary.lastMessagePreview === null &&
  !summary.pendingCount &&
  !holdsUnsent(summary.id);

/** Whether there is an HQ that would take a new conversation right now. */
export const takesNewConversations = ({
  gatewayOnline,
  conversationAuthority,
}: Pick<ChatState, "gatewayOnline" | "conversationAuthority">): boolean =>
  gatewayOnline && conversationAuthority !== "unresolved";

/** Why nothing can be sent while the follow-ups are held back. */
export function queuePauseNotice(projection: ConversationProjection | undefined): string | null {
  // In an archived chat nobody can resume them.
  if (!projection?.queuePaused || projection.conversation.status === "archived") return null;
  return newestReply(projection)?.status === "cancelled"
    ? "Response cancelled. Your Follow Ups wait. Resume or remove them before sending."
    : "Follow Ups paused. Resume or remove them before sending.";
}
