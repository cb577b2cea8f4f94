import { create } from "zustand";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import type { ArchiveSource, RestoreSource } from "../../chat-state/chat-store/state.ts";
import {
  type ConversationKey,
  conversationKey,
  refFor,
} from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";

interface ChatRows {
  /** The one row whose name field is open. */
  readonly renaming: ConversationKey | null;
  /** The one row that asks whether to delete its chat. */
  readonly deleting: ConversationKey | null;
  /** Why the last archive or restore of a chat failed; it moves with the chat between the lists. */
  readonly errors: Readonly<Record<ConversationKey, string | null>>;
}

const initial: ChatRows = { renaming: null, deleting: null, errors: {} };

export const useChatRows = create<ChatRows>()(() => initial);

export const resetChatRows = (): void => useChatRows.setState(initial);

export async function archiveChat(chat: ConversationSummary, source: ArchiveSource): Promise<void> {
  const failure = await attempt(chat, ({ archiveConversation }) =>
    archiveConversation(refFor(chat), source),
  );
  if (failure !== null) return;
  const undo = () => restoreChat(chat, "undo");
  useUndoToastStore.getState().show(`Archived "${chat.title}".`, undo);
}

export async function restoreChat(chat: ConversationSummary, source: RestoreSource): Promise<void> {
  await attempt(chat, ({ restoreConversation }) => restoreConversation(refFor(chat), source));
}

type Store = ReturnType<typeof useChatStore.getState>;

async function attempt(
  chat: ConversationSummary,
  run: (store: Store) => Promise<string | null>,
): Promise<string | null> {
  const failure = await run(useChatStore.getState()).catch((error) => ipcErrorMessage(error));
  useChatRows.setState(({ errors }) => ({
    errors: { ...errors, [conversationKey(chat)]: failure },
  }));
  return failure;
}
