import { type ConnectionIssue, EVERY_CONVERSATION } from "../../../shared/conversations.ts";
import { mobileError } from "../chat-errors.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { isOffline } from "./offline.ts";
import { reopenDelayMs } from "./retry-delay.ts";
import type { ChatActions } from "./state.ts";
import { summaryOf } from "./summaries.ts";

export const MAX_CONVERSATION_REOPEN_ATTEMPTS = 8;

export const CONVERSATION_RECONNECT_GAVE_UP_MESSAGE = "Could not reconnect to this conversation.";
const CONVERSATION_RECONNECTING_MESSAGE = "Connection to this conversation lost. Reconnecting…";
const AUTHORIZATION_FAILED_MESSAGE = "HQ authorization failed. Reconnect this HQ to continue.";

interface Reopen {
  attempt: number;
  /** The latest issue that the reopening is to end. */
  issue: ConnectionIssue;
  /** Null while an attempt runs. */
  cancelWait: (() => void) | null;
  /** What the HQ asks for meanwhile; 0 is an answer too. */
  nextDelayMs?: number | undefined;
}

/** Brings a conversation back whose live link was lost while somebody holds it open. */
export function reopening(context: ChatContext) {
  const { get, set, change, after, inner } = context;
  const reopens = new Map<ConversationKey, Reopen>();
  const gaveUp = new Set<ConversationKey>();

  const isSubscribed = (key: ConversationKey) => key in get().subscribedConversations;
  const firstOwner = (key: ConversationKey) => get().conversationOwnersByConversation[key]?.[0];

  /** The issue of a chat that is held out of sight never takes the place of one that is on show. */
  function show(issue: ConnectionIssue): void {
    const { connectionIssue: shown, selectedKey } = get();
    const isSeen = shown !== null && concerns(shown, selectedKey);
    if (concerns(issue, selectedKey) || !isSeen) set({ connectionIssue: issue });
  }

  function wait(key: ConversationKey, reopen: Reopen, delayMs: number): void {
    reopen.cancelWait?.();
    reopen.cancelWait = after(delayMs, () => void runReopen(key, reopen));
  }

  function scheduleReopen(issue: ConnectionIssue, delayHintMs?: number): void {
    const key = issue.conversation.id;
    const reopen = reopens.get(key);
    if (!reopen) {
      tryLater(key, { attempt: 0, issue, cancelWait: null }, delayHintMs);
      return;
    }
    reopen.issue = issue;
    if (!reopen.cancelWait) reopen.nextDelayMs = delayHintMs;
    else if (delayHintMs !== undefined) wait(key, reopen, delayHintMs);
  }

  function tryLater(key: ConversationKey, reopen: Reopen, delayHintMs: number | undefined): void {
    if (reopen.attempt === MAX_CONVERSATION_REOPEN_ATTEMPTS) {
      reopens.delete(key);
      gaveUp.add(key);
      const message = CONVERSATION_RECONNECT_GAVE_UP_MESSAGE;
      show({ ...reopen.issue, retryable: false, hasGivenUp: true, message });
      return;
    }
    reopens.set(key, reopen);
    wait(key, reopen, delayHintMs ?? reopenDelayMs(reopen.attempt));
    reopen.attempt += 1;
  }

  async function runReopen(key: ConversationKey, reopen: Reopen): Promise<void> {
    const isCurrent = () => reopens.get(key) === reopen;
    if (!isCurrent()) return;
    reopen.cancelWait = null;
    const owner = firstOwner(key);
    if (!owner || isSubscribed(key)) {
      reopens.delete(key);
      return;
    }
    try {
      await get().openConversation(key, owner);
      if (isCurrent()) reopens.delete(key);
    } catch (error) {
      if (!isCurrent()) return;
      // An HQ that is away resumes its chats when it is back.
      if (isOffline(get())) return cancelReopen(key);
      const final = nonRetryableReopenIssue(error, key);
      if (final) {
        cancelReopen(key);
        show(final);
        return;
      }
      const { nextDelayMs, ...last } = reopen;
      tryLater(key, last, nextDelayMs);
    }
  }

  function cancelReopen(key: ConversationKey): void {
    reopens.get(key)?.cancelWait?.();
    reopens.delete(key);
    gaveUp.delete(key);
  }

  function retryGaveUp(keys: readonly ConversationKey[]): void {
    for (const key of keys) {
      if (!firstOwner(key) || !gaveUp.delete(key)) continue;
      const issue = reconnecting(key);
      show(issue);
      scheduleReopen(issue, 0);
    }
  }

  async function resume(key: ConversationKey): Promise<void> {
    // One that was archived while it was open is held without a live link from now on.
    const isArchived = summaryOf(get(), key)?.status === "archived";
    if (isArchived) change(key, { subscribedConversations: undefined });
    if (await inner.reopenForOwners(key)) return;
    try {
      await inner.refreshProjection(key, { resubscribe: true });
    } catch (error) {
      if (!firstOwner(key)) return;
      change(key, { subscribedConversations: undefined });
      // An HQ that is away resumes its chats when it is back.
      if (!isOffline(get())) inner.recoverOpening(key, error);
    }
  }

  return {
    actions: {
      retryReconnect(key) {
        if (key) retryGaveUp([key]);
        else if (get().gatewayOnline) retryGaveUp([...gaveUp]);
      },
    } satisfies Partial<ChatActions>,
    inner: {
      scheduleReopen,
      cancelReopen,
      showConnectionIssue: show,

      recoverOpening(key, error) {
        // An attempt goes on by itself.
        if (reopens.get(key)?.cancelWait === null) return;
        const final = nonRetryableReopenIssue(error, key);
        if (final) {
          cancelReopen(key);
          // Without a transcript the reason stands in its place.
          if (key in get().projections) show(final);
          return;
        }
        gaveUp.delete(key);
        show(reconnecting(key));
        scheduleReopen(reconnecting(key));
      },

      hasGivenUp: (key) => gaveUp.has(key),

      clearConnectionIssueFor(key) {
        if (get().connectionIssue?.conversation.id === key) set({ connectionIssue: null });
      },

      async resumeOpenConversations() {
        const held = Object.keys(get().conversationOwnersByConversation);
        const lost = held.filter((key) => gaveUp.has(key));
        retryGaveUp(lost);
        await Promise.all(held.filter((key) => !lost.includes(key)).map(resume));
      },
    } satisfies Partial<InnerOperations>,
  };
}

/** Whether an issue is shown above this chat, or while none is selected. */
export const concerns = (
  { conversation }: ConnectionIssue,
  chat: ConversationKey | null,
): boolean => conversation.id === EVERY_CONVERSATION.id || conversation.id === chat;

const reconnecting = (key: ConversationKey): ConnectionIssue => ({
  conversation: refOf(key),
  kind: "server",
  message: CONVERSATION_RECONNECTING_MESSAGE,
  retryable: true,
});

/** Trying again can't help against these. */
function nonRetryableReopenIssue(error: unknown, key: ConversationKey): ConnectionIssue | null {
  const conversation = refOf(key);
  const failure = mobileError(error);
  if (failure?.code === "unauthorized") {
    return {
      conversation,
      kind: "repair_required",
      message: AUTHORIZATION_FAILED_MESSAGE,
      retryable: false,
    };
  }
  return failure?.retryable === false
    ? { conversation, kind: "server", message: failure.error, retryable: false }
    : null;
}
