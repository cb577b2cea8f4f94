import { compareText } from "../../../shared/compare.ts";
import type {
  ArchiveResult,
  ConversationRef,
  ConversationSummary,
} from "../../../shared/conversations.ts";
import { hqOffline } from "../../../shared/hq-away.ts";
import { type OneByOne, oneByOne } from "../../../shared/one-by-one.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { followChange } from "../../hq-state/changes-under-way.ts";
import { archiveRefusalSentence, type ChatRefusal } from "../archive.ts";
import { busyChat } from "../chat-errors.ts";
import { comingChatKey, comingKey, requestOf } from "../coming-chat.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
import type { ProjectedConversation } from "../projection/model.ts";
import { chatsWithWords, holdsWords, isSentIn } from "../unsent.ts";
import type { ChatContext } from "./context.ts";
import type { ChatActions, MainChatReservation } from "./state.ts";
import { isIdle, isUnusedConversation, summaryOf, takesNewConversations } from "./summaries.ts";
import { assertWritable } from "./writable.ts";

/** Nothing changes here before the HQ has answered; then its answer is taken in. */
export function commands({ chat, get, set, track, randomId, leaving, inner }: ChatContext) {
  const changesOf = new Map<ConversationKey, OneByOne>();
  /** One after the other: a change names the revision that the one before has left. */
  function change<Answer>(key: ConversationKey, command: () => Promise<Answer>): Promise<Answer> {
    const runInOrder = changesOf.get(key) ?? oneByOne();
    changesOf.set(key, runInOrder);
    return runInOrder(command).catch((error) => {
      // It may tell that the HQ is gone, or hold its newer copy.
      inner.adoptConflict(key, error);
      inner.handleApiError(error);
      throw error;
    });
  }

  /** Into the archive, or out of it. */
  const move = (
    key: ConversationKey,
    send: (chat: ConversationRef) => Promise<ArchiveResult>,
  ): Promise<ArchiveResult> =>
    change(key, async () => {
      const answer = await send(refOf(key));
      if (answer.ok) inner.reconcile(answer.conversation);
      return answer;
    });

  function whileLeaving<Answer>(
    key: ConversationKey,
    command: () => Promise<Answer>,
  ): Promise<Answer> {
    leaving.add(key);
    return command().finally(() => leaving.delete(key));
  }

  /** On another computer half a message may stand in an unused chat, which must not go into this one's. */
  const begunHere = new Set<ConversationKey>();

  function unusedChat(agentId: string): ConversationSummary | undefined {
    const { conversations, projections, openTabKeys } = get();
    const isOwn = (key: ConversationKey) =>
      begunHere.has(key) || openTabKeys.includes(key) || holdsWords(key);
    return conversations.find(
      (summary) =>
        summary.agentId === agentId &&
        isUnusedConversation(summary) &&
        !summary.offline &&
        isOwn(summary.id) &&
        !leaving.has(summary.id) &&
        // The row hears of a chat's first message only some time after it was sent.
        !projections[summary.id]?.messages.size,
    );
  }

  const making = new Map<ConversationKey, Promise<ConversationSummary>>();

  /** What was begun goes on, with the words that wait for it, until a message leaves for it. */
  const beginningWith = (agentId: string): ConversationKey =>
    [...making.keys(), ...chatsWithWords()].find(
      (key) => requestOf(key)[0] === agentId && !isSentIn(key),
    ) ?? comingKey(agentId, randomId());

  async function make(key: ConversationKey): Promise<ConversationSummary> {
    await inner.whenFirstPageRead();
    if (!takesNewConversations(get())) throw hqOffline();
    const [agentId = "", requestId = randomId()] = requestOf(key);
    const unused = isSentIn(key) ? undefined : unusedChat(agentId);
    const conversation = unused ?? (await chat.chatCreateConversation(agentId, requestId));
    if (!unused) {
      track("conversation_started");
      begunHere.add(conversation.id);
      inner.reconcile(conversation);
    }
    set({ lastMade: { key, chat: conversation } });
    return conversation;
  }

  /** Asked for again while the HQ makes it, it must not become two. */
  function makeOnce(key: ConversationKey): Promise<ConversationSummary> {
    const made = making.get(key) ?? make(key).finally(() => making.delete(key));
    making.set(key, made);
    return made;
  }

  function assertAtRest(key: ConversationKey): ProjectedConversation {
    const summary = assertWritable(get(), key);
    if (!isIdle(summary)) throw busyChat();
    return summary;
  }

  /** An archived conversation takes no change but this one. */
  function assertDeletable(key: ConversationKey): ProjectedConversation {
    const summary = summaryOf(get(), key);
    return summary?.status === "archived" && get().gatewayOnline ? summary : assertAtRest(key);
  }

  async function leaveArchived(
    archived: ConversationSummary,
    reservation: MainChatReservation,
  ): Promise<void> {
    const wasSelected = get().selectedKey === archived.id;
    const next = wasSelected && latestOtherChat(get().conversations, archived);
    get().closeTab(archived.id);
    // The chat is archived, whether or not the next one opens; that one then shows why.
    if (next)
      await get()
        .selectConversation(next.id, reservation)
        .catch(() => {});
  }

  return {
    async createConversation(agentId) {
      const reservation = get().reserveMainChatSelection();
      const unused = unusedChat(agentId);
      if (unused && unused.id === get().selectedKey) {
        // It is on show already: what is being written there goes on, and may leave at once.
        await get().selectConversation(unused.id, reservation);
        return unused;
      }
      const key = beginningWith(agentId);
      // At once: the list may be long in coming, and the last chat would get what is typed meanwhile.
      set({ comingChat: { key, reservation, isRefused: false } });
      const conversation = await get().makeConversation(key);
      // Another one may have filled the gap when the last chat was archived.
      if (get().selectedKey !== conversation.id) {
        await get().selectConversation(conversation.id, reservation);
      }
      return conversation;
    },

    async makeConversation(key) {
      const isShown = () => comingChatKey(get()) === key;
      const mark = (isRefused: boolean) =>
        set(({ comingChat }) => ({ comingChat: comingChat && { ...comingChat, isRefused } }));
      if (isShown()) mark(false);
      const conversation = await makeOnce(key).catch((error) => {
        // Where the HQ is away, only a list that is read again ends the refusals.
        inner.handleApiError(error);
        if (isShown()) {
          // It stays on show: the last chat must not get what is typed for it right now.
          mark(true);
          set({ selectionFailure: `Could not start a new chat. ${ipcErrorMessage(error)}` });
        }
        throw error;
      });
      const { comingChat } = get();
      if (comingChat?.key === key) {
        await get().selectConversation(conversation.id, comingChat.reservation);
      }
      return conversation;
    },

    async renameConversation(key, title) {
      await change(key, async () => {
        const { revision } = assertAtRest(key);
        inner.reconcile(await chat.chatRenameConversation(refOf(key), revision, title));
      });
    },

    async setConversationEffort(key, effort) {
      const send = (revision: number) =>
        chat.chatSetConversationEffort(refOf(key), revision, effort);
      const changing = change(key, async () => {
        const { revision: known } = assertWritable(get(), key);
        const summary = await send(known).catch((error) => {
          // The level doesn't depend on what changed meanwhile, so it may be set over it, once.
          const revision = inner.adoptConflict(key, error);
          if (revision === null) throw error;
          return send(revision);
        });
        inner.reconcile(summary);
      });
      await followChange(key, changing);
      track("effort_changed", { level: effort ?? "default" });
    },

    async deleteConversation(key) {
      await change(key, async () => {
        const { revision } = assertDeletable(key);
        await whileLeaving(key, async () => {
          await chat.chatDeleteConversation(refOf(key), revision);
          inner.purgeConversation(key);
        });
      });
    },

    async archiveConversation(key, source) {
      const reservation = get().mainChatSelectionGeneration;
      const answer = await whileLeaving(key, () => move(key, chat.chatArchiveConversation));
      if (!answer.ok) return refusalOf(answer);
      track("chat_archived", { source });
      await leaveArchived(answer.conversation, reservation);
      return null;
    },

    async restoreConversation(key, source) {
      const answer = await move(key, chat.chatRestoreConversation);
      if (!answer.ok) return refusalOf(answer);
      track("chat_restored", { source });
      return null;
    },
  } satisfies Partial<ChatActions>;
}

const refusalOf = ({ reason, message }: Extract<ArchiveResult, { ok: false }>): ChatRefusal => ({
  reason,
  sentence: archiveRefusalSentence(reason) ?? message,
});

const latestOtherChat = (
  conversations: readonly ConversationSummary[],
  left: ConversationSummary,
): ConversationSummary | undefined =>
  conversations
    .filter(
      ({ id, agentId, kind = "user", status }) =>
        id !== left.id &&
        agentId === left.agentId &&
        kind === "user" &&
        status !== "archived" &&
        status !== "deleted",
    )
    .toSorted((a, b) => compareText(b.updatedAt, a.updatedAt))[0];
