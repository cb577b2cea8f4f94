import type { CommandIssue, ConversationSummary } from "../../../shared/conversations.ts";
import { EVERY_CONVERSATION } from "../../../shared/conversations.ts";
import { withoutKey } from "../../lib/without.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import { tellIfLeft } from "../tell-if-left.ts";
import type { ChatContext } from "./context.ts";
import { isOffline } from "./offline.ts";
import { CONVERSATION_RECONNECT_GAVE_UP_MESSAGE } from "./reopening.ts";
import type { AnswerAttempt, ChatActions } from "./state.ts";
import { summaryOf } from "./summaries.ts";

/** Refused commands, lost links and changes from elsewhere, as the main process pushes them. */
export function pushes({ get, change, followers, inner }: ChatContext) {
  const isEvery = (key: ConversationKey) => key === EVERY_CONVERSATION.id;

  async function everythingChanged(areLinksLost: boolean): Promise<void> {
    const wasOffline = isOffline(get());
    inner.noteMissedNews();
    try {
      await get().loadConversations();
    } finally {
      if (get().gatewayOnline) for (const follower of followers()) follower.refreshAll();
      // The open chats are read again even where the list wasn't. One that ends an offline time does so itself.
      if (!wasOffline && get().gatewayOnline) {
        await (areLinksLost ? inner.resumeOpenConversations() : rereadOpenChats());
      }
    }
  }

  /** A notice has no frame of its own, and the news of one may be among what was missed. */
  async function rereadOpenChats(): Promise<void> {
    const open = Object.keys(get().conversationOwnersByConversation);
    const reread = (key: ConversationKey) =>
      inner.readSurely(`missed in ${key}`, () => inner.refreshProjection(key));
    await Promise.all(open.map(reread));
  }

  /** By conversation: the last run whose start the HQ has announced. */
  const announcedRuns = new Map<ConversationKey, string>();

  /**
   * Whether this news is that of a run whose first frame has been applied, so that nothing is left to
   * read. Any other may tell of a notice, which has no frame; and at its end a reply becomes a message.
   */
  function isKnownStart({ activeTurnId }: ConversationSummary, key: ConversationKey): boolean {
    const last = announcedRuns.get(key);
    if (activeTurnId === null || last === activeTurnId) return false;
    announcedRuns.set(key, activeTurnId);
    const { localTurnIds, projections } = get();
    // The first one heard of may have been announced before the page was loaded.
    if (last === undefined && localTurnIds[key] !== activeTurnId) return false;
    return projections[key]?.conversation.activeTurnId === activeTurnId;
  }

  async function changed(key: ConversationKey): Promise<void> {
    const earlierReading = inner.readingEnd(key);
    const summary = await inner.ask(key);
    if (!summary) {
      inner.purgeConversation(key);
      return;
    }
    inner.reconcile(summary);
    // An archived one is held without a live link: only a new opening shows what changed.
    if (summary.status === "archived" && (await inner.reopenForOwners(key))) return;
    await earlierReading;
    if (!isKnownStart(summary, key)) await inner.refreshProjection(key);
  }

  return {
    handleCommandIssue(pushed) {
      const key = pushed.conversation.id;
      const isLost = pushed.apiError.details?.reason === "not_subscribed" && inner.hasGivenUp(key);
      const issue: CommandIssue = isLost
        ? {
            ...pushed,
            apiError: {
              ...pushed.apiError,
              error: CONVERSATION_RECONNECT_GAVE_UP_MESSAGE,
              retryable: false,
            },
          }
        : pushed;

      const state = get();
      const commands = state.pendingLegacyCommandsByConversation[key] ?? {};
      const command = commands[issue.localDispatchToken];
      // A reply that can't be stopped goes on, and takes messages again. But where the refusal may be
      // about another command, the stop may still come.
      if (command && !issue.ambiguousCorrelation) {
        const waiting = withoutKey(commands, issue.localDispatchToken);
        change(key, { pendingLegacyCommandsByConversation: waiting });
      }
      const projection = state.projections[key];
      // Others who hold it, like the office, don't show it.
      const isInChat = state.conversationOwnersByConversation[key]?.includes("main-chat");
      if (!projection || !isInChat) {
        const { kind, commandId, apiError } = issue;
        if (summaryOf(state, key)?.activeTurnId !== commandId) return;
        const what = kind === "cancel" ? "Stopping the reply" : "Your answer";
        tellIfLeft(state, key, what, apiError.error);
        return;
      }
      const isOwn =
        command?.runId === issue.commandId &&
        command.kind === issue.kind &&
        (command.questionId === undefined || command.questionId === issue.questionId);
      const isActiveRun =
        key in state.subscribedConversations &&
        projection.conversation.activeTurnId === issue.commandId;
      if (!isOwn && !isActiveRun) return;

      const attempts = state.answerAttemptsByConversation[key] ?? {};
      const refused =
        issue.kind === "answer"
          ? refusedAttempt(attempts, issue, issue.questionId ?? command?.questionId)
          : undefined;
      change(key, {
        commandIssuesByConversation: issue,
        ...(refused && {
          answerAttemptsByConversation: {
            ...attempts,
            [refused.questionId]: { ...refused, state: "rejected" },
          },
        }),
      });
    },

    handleConnectionIssue(issue) {
      const { retryable, retryAfterMs } = issue;
      const key = issue.conversation.id;
      if (isEvery(key)) {
        inner.showConnectionIssue(issue);
        return;
      }
      change(key, { subscribedConversations: undefined });
      if (!retryable) inner.cancelReopen(key);
      // Its own notice says more: that trying again is up to the user now.
      else if (inner.hasGivenUp(key)) return;
      inner.showConnectionIssue(issue);
      if (retryable && inner.isHeld(key)) inner.scheduleReopen(issue, retryAfterMs);
    },

    async invalidateConversation({ type, conversation: { id: key } }) {
      if (type === "resynced" || isEvery(key)) {
        await everythingChanged(type !== "resynced");
        return;
      }
      if (type === "changed") {
        for (const follower of followers()) follower.refreshForConversation(key);
      }
      if (type === "deleted") {
        inner.purgeConversation(key);
        return;
      }
      // Were it not read, a chat could seem to work for good.
      await inner.readSurely(`change of ${key}`, () => changed(key));
    },
  } satisfies Partial<ChatActions>;
}

/** The answer that the refusal is about; where the HQ can't tell, only one that is unmistakable. */
function refusedAttempt(
  attempts: Readonly<Record<string, AnswerAttempt>>,
  { commandId, ambiguousCorrelation }: CommandIssue,
  questionId: string | undefined,
): AnswerAttempt | undefined {
  const waiting = Object.values(attempts).filter(
    ({ runId, state }) => runId === commandId && state === "pending",
  );
  const named = waiting.find((attempt) => attempt.questionId === questionId);
  return named ?? (ambiguousCorrelation && waiting.length === 1 ? waiting[0] : undefined);
}
