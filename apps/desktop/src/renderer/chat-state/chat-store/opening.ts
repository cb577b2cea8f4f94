import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { isOffline } from "./offline.ts";
import { withLostAnswersRejected } from "./pending-commands.ts";
import type { ChatActions } from "./state.ts";
import { isUnacceptedSend, rowOf, summaryOf } from "./summaries.ts";

/** So many closed chats stay as they were read. Were it all of them, a long day would fill the memory. */
const MOST_CLOSED = 20;

/**
 * A conversation is live while somebody holds it open. The open generation tells one opening from the
 * next; what belongs to an earlier one is dropped.
 */
export function opening(context: ChatContext) {
  const { chat, get, change, inner } = context;
  const generations = new Map<ConversationKey, number>();
  /** What was closed last stands last. */
  const closed = new Set<ConversationKey>();

  const generationOf = (key: ConversationKey) => generations.get(key) ?? 0;
  const ownersOf = (key: ConversationKey) => get().conversationOwnersByConversation[key] ?? [];
  const isHeld = (key: ConversationKey) => ownersOf(key).length > 0;
  const isSubscribed = (key: ConversationKey) => key in get().subscribedConversations;

  async function establish(
    key: ConversationKey,
    generation: number,
    isReopening: boolean,
  ): Promise<void> {
    const isCurrent = () => generationOf(key) === generation && isHeld(key);
    const issueBefore = get().connectionIssue;
    const answersBefore = get().answerAttemptsByConversation[key];
    try {
      const bootstrap = await chat.chatGetInitialState(refOf(key));
      if (!isCurrent()) return;
      // A lost link doesn't cost a reader who is far back the place.
      inner.installBootstrap(key, bootstrap, isReopening);
      change(key, (state) => withLostAnswersRejected(state, key, answersBefore));
      // An archived one has nothing more to tell. By now the list may know better than this read.
      if (summaryOf(get(), key)?.status !== "archived") {
        await chat.chatSubscribeConversation(refOf(key), bootstrap.throughSeq);
        if (!isCurrent()) return;
        change(key, { subscribedConversations: true });
      }
      change(key, { openErrorByConversation: undefined });
      inner.cancelReopen(key);
      inner.clearConnectionIssueFor(key);
    } catch (error) {
      if (!isCurrent()) return;
      // A socket that was given up has told why already; an HQ that is away resumes its chats.
      const issue = get().connectionIssue;
      const isTold = issue && issue !== issueBefore && issue.conversation.id === key;
      if (!isTold && !isOffline(get())) inner.recoverOpening(key, error);
      inner.handleApiError(error);
      // While the HQ is away what was read of it stays, and the page says so elsewhere.
      if (!(isOffline(get()) && key in get().projections)) {
        change(key, { openErrorByConversation: ipcErrorMessage(error) });
      }
      throw error;
    }
  }

  function keepClosed(key: ConversationKey): void {
    closed.add(key);
    const { selectedKey, ordinarySendIntentsByConversation: intents } = get();
    const oldest = closed.values().find(
      // A message on its way stands nowhere else.
      (key) => key !== selectedKey && !Object.values(intents[key] ?? {}).some(isUnacceptedSend),
    );
    if (closed.size <= MOST_CLOSED || !oldest) return;
    closed.delete(oldest);
    change(oldest, { projections: undefined });
  }

  const actions = {
    openConversation(key, owner) {
      closed.delete(key);
      const owners = ownersOf(key);
      if (!owners.includes(owner)) {
        change(key, { conversationOwnersByConversation: [...owners, owner] });
      }
      const running = get().openingPromiseByConversation[key];
      if (running) return running;
      if (isSubscribed(key)) return Promise.resolve();

      const generation = generationOf(key) + 1;
      generations.set(key, generation);
      const done = establish(key, generation, owners.length > 0).finally(() => {
        if (get().openingPromiseByConversation[key] === done) {
          change(key, { openingPromiseByConversation: undefined });
        }
      });
      change(key, { openingPromiseByConversation: done });
      return done;
    },

    async closeConversation(key, owner) {
      const owners = ownersOf(key);
      if (!owners.includes(owner)) return;
      const others = owners.filter((other) => other !== owner);
      if (others.length > 0) {
        change(key, { conversationOwnersByConversation: others });
        return;
      }

      const state = get();
      const row = rowOf(state, key);
      const projection = state.projections[key];
      const intents = state.ordinarySendIntentsByConversation[key];
      const isWorking =
        row?.status === "running" ||
        Boolean(projection?.conversation.activeTurnId) ||
        isUnacceptedSend(intents?.[state.localTurnIds[key] ?? ""]);
      const isLinked = projection !== undefined || key in state.openingPromiseByConversation;

      inner.cancelReopen(key);
      inner.clearConnectionIssueFor(key);
      change(key, {
        conversationOwnersByConversation: undefined,
        openingPromiseByConversation: undefined,
        subscribedConversations: undefined,
        pendingLegacyCommandsByConversation: undefined,
        commandIssuesByConversation: undefined,
        answerAttemptsByConversation: undefined,
        openErrorByConversation: undefined,
        ...(!isWorking && { localTurnIds: undefined }),
      });
      keepClosed(key);
      if (isLinked) await chat.chatUnsubscribeConversation(refOf(key));
    },
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      async onceOpen(key, send) {
        if (key in get().openingPromiseByConversation) {
          await actions.openConversation(key, "command").catch(() => {});
        }
        try {
          return send();
        } finally {
          // On its way it needs no open chat.
          actions.closeConversation(key, "command").catch(() => {});
        }
      },

      isHeld,

      whileOpen(key) {
        const generation = generationOf(key);
        return () => generationOf(key) === generation && isHeld(key) && key in get().projections;
      },

      async reopenForOwners(key) {
        // An opening under way may have read it as it was.
        await get().openingPromiseByConversation[key]?.catch(() => {});
        const [owner] = ownersOf(key);
        if (!owner || isSubscribed(key)) return false;
        await actions.openConversation(key, owner).catch(() => {});
        return true;
      },
    } satisfies Partial<InnerOperations>,
  };
}
