import type { ConversationSummary } from "../../../shared/conversations.ts";
import { whileSeen } from "../../asking/while-seen.ts";
import { type ChatRefusal, isObstacleGone } from "../../chat-state/archive.ts";
import { deleteFailure, refusalFor, renameFailure } from "../../chat-state/chat-errors.ts";
import type { ArchiveSource, ChatStore, RestoreSource } from "../../chat-state/chat-store/state.ts";
import { rowOf } from "../../chat-state/chat-store/summaries.ts";
import { type ConversationKey, draftOwner } from "../../chat-state/conversation-keys.ts";
import { tellArchived } from "../../chat-state/tell-archived.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft } from "../../drafts/drafts.ts";
import { hasPendingWakeUp, useWorkStore } from "../../hq-state/work-store.ts";
import { createHqStore, holdHq } from "../../lib/hq-store.ts";

/** Also the time in which anybody can read a sentence whose reason is soon over. */
const LOOK_EVERY_MS = 4000;

interface ChatRows {
  /** The one row whose name field is open. */
  readonly renaming: ConversationKey | null;
  /** The one row that asks whether to delete its chat. */
  readonly deleting: ConversationKey | null;
  /** The one row whose menu is open. */
  readonly menu: ConversationKey | null;
  /** A chat's last change that failed. */
  readonly failures: Readonly<Record<ConversationKey, RowFailure | null>>;
}

interface RowFailure extends ChatRefusal {
  /** Whether the chat shows that the change was made after all. */
  readonly isMade: (chat: ConversationSummary) => boolean;
}

export const useChatRows = createHqStore<ChatRows>(() => ({
  renaming: null,
  deleting: null,
  menu: null,
  failures: {},
}));

export function failureOf(chat: ConversationSummary, { failures }: ChatRows): string | undefined {
  const failure = failures[chat.id];
  return failure?.isMade(chat) ? undefined : failure?.sentence;
}

export const openNameField = (chat: ConversationSummary): void =>
  useChatRows.setState({ renaming: chat.id });
export const closeNameField = (): void => useChatRows.setState({ renaming: null });

export const askToDelete = (chat: ConversationSummary): void =>
  useChatRows.setState({ deleting: chat.id });
export const dismissFailure = (chat: ConversationSummary): void => setFailure(chat, null);
export const keepChat = (): void => useChatRows.setState({ deleting: null });

export function renameChat(chat: ConversationSummary, typed: string): void {
  closeNameField();
  const title = typed.trim();
  if (!title || title === chat.title) return;
  const field = draftKey(draftOwner(chat.id), "name");
  const rename = (store: ChatStore) =>
    store.renameConversation(chat.id, title).then(
      () => null,
      (error) => {
        // For the next try: the field in which it was typed has closed.
        keepDraft(field, title);
        return refusalFor(error, renameFailure(title, error));
      },
    );
  void attempt(chat, rename, (now) => now.title === title);
}

export function deleteChat(chat: ConversationSummary): void {
  keepChat();
  const remove = (store: ChatStore) =>
    store.deleteConversation(chat.id).then(
      () => null,
      (error) => refusalFor(error, deleteFailure(error)),
    );
  void attempt(chat, remove, () => false);
}

export async function archiveChat(chat: ConversationSummary, source: ArchiveSource): Promise<void> {
  const isSameHq = holdHq();
  const archive = (store: ChatStore) => store.archiveConversation(chat.id, source);
  const archived = await attempt(chat, archive, isArchived);
  if (archived && isSameHq()) tellArchived(chat);
}

export async function restoreChat(chat: ConversationSummary, source: RestoreSource): Promise<void> {
  const restore = (store: ChatStore) => store.restoreConversation(chat.id, source);
  await attempt(chat, restore, (now) => !isArchived(now));
}

async function attempt(
  chat: ConversationSummary,
  run: (store: ChatStore) => Promise<ChatRefusal | null>,
  isMade: RowFailure["isMade"],
): Promise<boolean> {
  const refusal = await run(useChatStore.getState()).catch((error) => refusalFor(error));
  const failure = refusal && { ...refusal, isMade };
  setFailure(chat, failure);
  if (!failure) return true;
  // The reason may be one that the page hasn't heard of.
  void useWorkStore.getState().refresh(chat.agentId);
  const isSaid = () => useChatRows.getState().failures[chat.id] === failure;
  const stop = whileSeen(() => {
    if (isSaid() && !isReasonGone(chat, failure)) return;
    stop();
    if (isSaid()) setFailure(chat, null);
  }, LOOK_EVERY_MS);
  return false;
}

const setFailure = (chat: ConversationSummary, failure: RowFailure | null): void =>
  useChatRows.setState(({ failures }) => ({
    failures: { ...failures, [chat.id]: failure },
  }));

function isReasonGone(chat: ConversationSummary, refusal: ChatRefusal): boolean {
  const now = rowOf(useChatStore.getState(), chat.id) ?? chat;
  const work = useWorkStore.getState();
  const isWorkUnknown = !(chat.agentId in work.byAgent);
  return isObstacleGone(refusal, now, isWorkUnknown || hasPendingWakeUp(work, now));
}

const isArchived = ({ status }: ConversationSummary): boolean => status === "archived";
