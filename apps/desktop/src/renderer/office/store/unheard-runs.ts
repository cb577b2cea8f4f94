import type { ConversationSummary } from "../../../shared/conversations.ts";
import { newestChange } from "../../chat-state/chat-store/unread.ts";
import { isRunning } from "../../chat-state/chats-by-agent.ts";
import { refOf } from "../../chat-state/conversation-keys.ts";
import { projectionFromBootstrap } from "../../chat-state/projection/bootstrap.ts";
import { isNews } from "../../chat-state/quiet-reply.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { api } from "../../lib/api.ts";
import type { Outcomes, RunOutcome } from "../model/model.ts";
import { outcomeOf } from "./outcomes.ts";

const ASK_AGAIN_MS = 5000;

type Chats = readonly ConversationSummary[];

/**
 * A run can be over before any list has shown it running: one with a refused key fails at once. So
 * the HQ is asked how a chat ended that has changed and doesn't run.
 */
export function createUnheardRuns(remember: (ended: RunOutcome) => void, lookAgain: () => void) {
  /** By chat: its latest change that has been accounted for. */
  const known = new Map<string, string>();
  /** The same for those that no list has shown; null until one has told what is old. */
  let start: string | null = null;

  async function ask({ id }: Chats[number], since: string): Promise<void> {
    try {
      const bootstrap = await api.chatGetInitialState(refOf(id));
      // The chat may have changed in another way: a new name isn't the end of a run.
      const recent = new Set(
        bootstrap.messages.flatMap(({ runId, updatedAt }) => (updatedAt > since ? runId : [])),
      );
      const ended = outcomeOf(
        projectionFromBootstrap(bootstrap),
        (reply) => recent.has(reply.runId) && isNews(reply),
      );
      if (ended) remember(ended);
    } catch {
      setTimeout(() => {
        known.set(id, since);
        lookAgain();
      }, ASK_AGAIN_MS);
    }
  }

  return {
    /** All until now is old, but for what ended while the user was elsewhere and isn't known yet. */
    begin(chats: Chats, outcomes: Outcomes): void {
      if (start !== null) return;
      const { unreadConversations } = useChatStore.getState();
      start = newestChange(chats, null);
      for (const chat of chats) {
        const isUnread = unreadConversations.has(chat.id);
        known.set(chat.id, isUnread ? (outcomes[chat.id]?.updatedAt ?? "") : chat.updatedAt);
      }
    },

    /** Chats that are held open tell by themselves, once they have been opened. */
    look(chats: Chats, isHeld: (id: string) => boolean): void {
      if (start === null) return;
      const { subscribedConversations } = useChatStore.getState();
      for (const chat of chats) {
        const { id, updatedAt, status } = chat;
        const since = known.get(id) ?? start;
        const isOpen = chat.id in subscribedConversations;
        if (updatedAt <= since || isRunning(chat) || (isHeld(id) && !isOpen)) continue;
        known.set(id, updatedAt);
        const isUsers = (chat.kind ?? "user") === "user" && status !== "deleted";
        if (isUsers && !isHeld(id)) void ask(chat, since);
      }
    },
  };
}
