import type { MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
import { projectionFromBootstrap } from "../projection/bootstrap.ts";
import { applyFrames } from "../projection/frames.ts";
import { prependMessagePage, withOlderMessages } from "../projection/history.ts";
import type { ConversationProjection } from "../projection/model.ts";
import { keepOptimisticMessages } from "../projection/optimistic.ts";
import { reuseUnchanged } from "../projection/reuse.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { withEntries } from "./conversation-records.ts";
import { withCommandsEnded, withLostAnswersRejected } from "./pending-commands.ts";
import type { ChatActions, SendIntent } from "./state.ts";
import { isUnacceptedSend, withRunsSettled } from "./summaries.ts";

interface Refresh {
  readonly key: ConversationKey;
  /** Whether the conversation is still open as it was then. */
  readonly isOpen: () => boolean;
  readonly epoch: number;
  /** Frames came that could not be applied: the HQ has to send them again. */
  hasGap: boolean;
  /** Those applied since its reading began, which may not hold them. */
  frames: MobileSequencedFrame[];
  done: Promise<void>;
}

/**
 * What an open conversation shows, read at its opening and whenever its frames can't tell all. The
 * projection epoch tells one reading from the next; what belongs to an earlier one is dropped.
 */
export function reading(context: ChatContext) {
  const { chat, get, set, change, inner } = context;
  const refreshes = new Set<Refresh>();
  const lastRefreshOf = (key: ConversationKey) =>
    [...refreshes].findLast((refresh) => refresh.key === key);

  const epochOf = (key: ConversationKey) => get().projectionEpochByConversation[key] ?? 0;
  const isSubscribed = (key: ConversationKey) => key in get().subscribedConversations;
  const lastSeqOf = (key: ConversationKey) => get().projections[key]?.lastAppliedSeq ?? 0;

  const installBootstrap: InnerOperations["installBootstrap"] = (
    key,
    bootstrap,
    preserveOlder,
    newerFrames = [],
  ) => {
    set((state) => {
      const previous = state.projections[key];
      const read = applyFrames(
        preserveOlder && previous
          ? withOlderMessages(previous, bootstrap)
          : projectionFromBootstrap(bootstrap),
        newerFrames,
      ).state;
      const intents = withoutArrived(state.ordinarySendIntentsByConversation[key], previous, read);
      const isOnItsWay = (turnId: string) => isUnacceptedSend(intents?.[turnId]);
      const { status, activeTurnId, revision } = read.conversation;
      const projection = previous
        ? reuseUnchanged(previous, keepOptimisticMessages(previous, read, isOnItsWay))
        : read;
      // What was shown until now may know of a run that the HQ has lost since.
      const shown = {
        ...state,
        projections: { [key]: projection },
        ordinarySendIntentsByConversation: { [key]: intents ?? {} },
      };
      return {
        ...withRunsSettled(shown, [{ id: key, status, activeTurnId, revision }]),
        ...withEntries(state, key, {
          projections: projection,
          projectionEpochByConversation: epochOf(key) + 1,
          ordinarySendIntentsByConversation: intents,
          ...withCommandsEnded(state, key, (runId) => runId !== activeTurnId),
        }),
      };
    });
  };

  async function reread(resubscribe: boolean, refresh: Refresh): Promise<void> {
    const { key, isOpen } = refresh;
    const isOvertaken = () => epochOf(key) !== refresh.epoch;
    if (!isSubscribed(key)) await get().openingPromiseByConversation[key];
    if (!isOpen() || isOvertaken() || !isSubscribed(key)) return;
    inner.flushFrames();
    const seqBefore = lastSeqOf(key);
    const answersBefore = get().answerAttemptsByConversation[key];
    refresh.frames = [];
    const bootstrap = await chat.chatGetInitialState(refOf(key));
    inner.flushFrames();
    if (!isOpen() || !isSubscribed(key)) return;

    const { throughSeq } = bootstrap;
    // An HQ that was away may have lost its last frames, and can't go on from later ones.
    if (!isOvertaken() && (resubscribe || throughSeq >= seqBefore)) {
      // A reply goes on while its conversation is read. What came since is applied on top, but for a
      // new run: its message can only be read.
      const missing = refresh.frames.filter(({ seq }) => seq > throughSeq);
      if (missing.some(({ type }) => type === "accepted")) {
        return reread(resubscribe, refresh);
      }
      installBootstrap(key, bootstrap, true, missing);
    }
    // Also when another reading was quicker: that one needn't have renewed the link.
    if (resubscribe) change(key, (state) => withLostAnswersRejected(state, key, answersBefore));
    if (resubscribe || refresh.hasGap)
      await chat.chatSubscribeConversation(refOf(key), lastSeqOf(key));
  }

  const actions = {
    async loadOlderMessages(key) {
      const cursor = get().projections[key]?.nextCursor;
      if (!cursor) return "stale";
      const isOpen = inner.whileOpen(key);
      const epoch = epochOf(key);
      const [read] = await Promise.allSettled([chat.chatGetOlderMessages(refOf(key), cursor)]);
      // What the chat has become meanwhile counts, also where the read has failed.
      const projection = get().projections[key];
      if (!isOpen() || !projection) return "stale";
      if (epochOf(key) !== epoch) return "superseded";
      if (read.status === "rejected") {
        inner.handleApiError(read.reason);
        throw read.reason;
      }
      change(key, { projections: prependMessagePage(projection, read.value) });
      return "loaded";
    },
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      installBootstrap,

      refreshProjection(key, { resubscribe = false, hasGap = false } = {}) {
        const isOpen = inner.whileOpen(key);
        const epoch = epochOf(key);
        const isLinked = isSubscribed(key) || key in get().openingPromiseByConversation;
        if (!isOpen() || !isLinked) return Promise.resolve();
        const running = lastRefreshOf(key);
        if (!resubscribe && running?.isOpen() && running.epoch === epoch) {
          running.hasGap ||= hasGap;
          return running.done;
        }
        const refresh: Refresh = {
          key,
          isOpen,
          epoch,
          hasGap,
          frames: [],
          done: Promise.resolve(),
        };
        refreshes.add(refresh);
        refresh.done = reread(resubscribe, refresh).finally(() => refreshes.delete(refresh));
        return refresh.done;
      },

      readingEnd: (key) =>
        (lastRefreshOf(key)?.done ?? get().openingPromiseByConversation[key])?.catch(() => {}),

      noteApplied(key, frames) {
        for (const refresh of refreshes) if (refresh.key === key) refresh.frames.push(...frames);
      },
    } satisfies Partial<InnerOperations>,
  };
}

/** What the conversation shows is no longer on its way: the same words are a new message from then on. */
function withoutArrived(
  intents: Readonly<Record<string, SendIntent>> | undefined,
  previous: ConversationProjection | undefined,
  { conversation, messages, firstMessageIds }: ConversationProjection,
): typeof intents {
  const sent = Object.entries(intents ?? {});
  // Only a frame tells which run a message to a sub-agent began. Where it was missed, the text has to do.
  const news =
    conversation.kind === "subagent"
      ? [...messages.values()].filter(({ id }) => !previous?.messages.has(id))
      : [];
  const told = news.map(({ content }) => content.type === "user" && content.text);
  const left = sent.filter(([turnId, { text }]) => {
    const place = told.indexOf(text);
    // One for one: the same words may have been sent twice.
    if (place >= 0) told.splice(place, 1);
    return place < 0 && !firstMessageIds.has(turnId);
  });
  return left.length < sent.length ? Object.fromEntries(left) : intents;
}
