import type { MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import type {
  ConversationBootstrap,
  ConversationMessage,
  ConversationRef,
} from "../../../shared/conversations.ts";
import { chatFailureSentence } from "../chat-errors.ts";
import {
  type ConversationKey,
  conversationKey,
  keyOrNull,
  sameConversation,
} from "../conversation-keys.ts";
import { projectionFromBootstrap } from "../projection/bootstrap.ts";
import { applyFrames } from "../projection/frames.ts";
import { prependMessagePage } from "../projection/history.ts";
import type { ConversationProjection } from "../projection/model.ts";
import { keepOptimisticMessages } from "../projection/optimistic.ts";
import { reuseUnchanged } from "../projection/reuse.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { withEntries } from "./conversation-records.ts";
import { isOffline } from "./offline.ts";
import { withCommandsEnded, withLostAnswersRejected } from "./pending-commands.ts";
import type { ChatActions, SendIntent } from "./state.ts";
import { isIdle, isUnacceptedSend, summaryOf, withRunsSettled } from "./summaries.ts";

/** So many closed chats stay as they were read. Were it all of them, a long day would fill the memory. */
const MOST_CLOSED = 20;

interface Refresh {
  readonly generation: number;
  readonly epoch: number;
  /** Frames came that could not be applied: the HQ has to send them again. */
  hasGap: boolean;
  done: Promise<void>;
}

/**
 * A conversation is live while somebody holds it open. The open generation tells one holding from
 * the next, the projection epoch one reading from the next; what belongs to an earlier one is dropped.
 */
export function opening(context: ChatContext) {
  const { chat, get, set, change, inner } = context;
  const generations = new Map<ConversationKey, number>();
  const refreshes = new Map<ConversationKey, Refresh>();
  /** Conversations that are being read again, with the frames applied since each reading began. */
  const readings = new Set<{ key: ConversationKey; frames: MobileSequencedFrame[] }>();
  /** What was closed last stands last. */
  const closed = new Set<ConversationKey>();

  const generationOf = (key: ConversationKey) => generations.get(key) ?? 0;
  const epochOf = (key: ConversationKey) => get().projectionEpochByConversation[key] ?? 0;
  const ownersOf = (key: ConversationKey) => get().conversationOwnersByConversation[key] ?? [];
  const isHeld = (key: ConversationKey) => ownersOf(key).length > 0;
  const isSubscribed = (key: ConversationKey) => key in get().subscribedConversations;
  const lastSeqOf = (key: ConversationKey) => get().projections[key]?.lastAppliedSeq ?? 0;

  async function establish(
    ref: ConversationRef,
    generation: number,
    isReopening: boolean,
  ): Promise<void> {
    const key = conversationKey(ref);
    const isCurrent = () => generationOf(key) === generation && isHeld(key);
    const issueBefore = get().connectionIssue;
    const answersBefore = get().answerAttemptsByConversation[key];
    try {
      const bootstrap = await chat.chatGetInitialState(ref);
      if (!isCurrent()) return;
      // Whoever reads far back keeps his place when the link was lost, unless messages are missing between.
      installBootstrap(ref, bootstrap, isReopening && overlaps(get().projections[key], bootstrap));
      change(key, (state) => withLostAnswersRejected(state, key, answersBefore));
      // An archived one has nothing more to tell. By now the list may know better than this read.
      if (summaryOf(get(), ref)?.status !== "archived") {
        await chat.chatSubscribeConversation(ref, bootstrap.throughSeq);
        if (!isCurrent()) return;
        change(key, { subscribedConversations: ref });
      }
      inner.catchUpSubagent(ref.id);
      inner.cancelReopen(key);
      inner.clearConnectionIssueFor(key);
    } catch (error) {
      if (!isCurrent()) return;
      // A socket that was given up has told why already; an HQ that is away resumes its chats.
      const issue = get().connectionIssue;
      const isTold = issue && issue !== issueBefore && conversationKey(issue.conversation) === key;
      if (!isTold && !isOffline(get())) inner.recoverOpening(ref, error);
      inner.handleApiError(error);
      change(key, { openErrorByConversation: chatFailureSentence(error) });
      throw error;
    }
  }

  function installBootstrap(
    ref: ConversationRef,
    bootstrap: ConversationBootstrap,
    preserveOlder: boolean,
    newerFrames: readonly MobileSequencedFrame[] = [],
  ): void {
    const key = conversationKey(ref);
    set((state) => {
      const intents = state.ordinarySendIntentsByConversation[key];
      const isOnItsWay = (turnId: string) => isUnacceptedSend(intents?.[turnId]);
      const previous = state.projections[key];
      const read = applyFrames(
        preserveOlder && previous
          ? withOlderMessages(previous, bootstrap)
          : projectionFromBootstrap(bootstrap),
        newerFrames,
      ).state;
      const { status, activeTurnId, revision } = read.conversation;
      return {
        ...withRunsSettled(state, [{ ...ref, status, activeTurnId, revision }]),
        ...withEntries(state, key, {
          projections: previous
            ? reuseUnchanged(previous, keepOptimisticMessages(previous, read, isOnItsWay))
            : read,
          projectionEpochByConversation: epochOf(key) + 1,
          ordinarySendIntentsByConversation: withoutArrived(intents, read),
          ...withCommandsEnded(state, key, (runId) => runId !== activeTurnId),
        }),
      };
    });
  }

  async function reread(
    ref: ConversationRef,
    resubscribe: boolean,
    refresh: Refresh,
    isOpen: () => boolean,
  ): Promise<void> {
    const key = conversationKey(ref);
    const isOvertaken = () => epochOf(key) !== refresh.epoch;
    if (!isSubscribed(key)) await get().openingPromiseByConversation[key];
    if (!isOpen() || isOvertaken() || !isSubscribed(key)) return;
    inner.flushFrames();
    const seqBefore = lastSeqOf(key);
    const answersBefore = get().answerAttemptsByConversation[key];
    const reading = { key, frames: [] as MobileSequencedFrame[] };
    readings.add(reading);
    try {
      const bootstrap = await chat.chatGetInitialState(ref);
      inner.flushFrames();
      if (!isOpen() || !isSubscribed(key)) return;

      const { throughSeq } = bootstrap;
      if (!isOvertaken() && throughSeq >= seqBefore) {
        // A reply goes on while its conversation is read. What came since is applied on top, but for
        // a new run: its message can only be read.
        const missing = reading.frames.filter(({ seq }) => seq > throughSeq);
        if (missing.some(({ type }) => type === "accepted")) {
          return reread(ref, resubscribe, refresh, isOpen);
        }
        installBootstrap(ref, bootstrap, true, missing);
        if (resubscribe || throughSeq > seqBefore) inner.catchUpSubagent(ref.id);
      }
    } finally {
      readings.delete(reading);
    }
    // Also when another reading was quicker: that one needn't have renewed the link.
    if (resubscribe) change(key, (state) => withLostAnswersRejected(state, key, answersBefore));
    if (resubscribe || refresh.hasGap) await chat.chatSubscribeConversation(ref, lastSeqOf(key));
  }

  function keepClosed(key: ConversationKey): void {
    closed.add(key);
    const { selectedConversationRef, ordinarySendIntentsByConversation: intents } = get();
    const selected = keyOrNull(selectedConversationRef);
    const oldest = closed.values().find(
      // A message on its way stands nowhere else.
      (key) => key !== selected && !Object.values(intents[key] ?? {}).some(isUnacceptedSend),
    );
    if (closed.size <= MOST_CLOSED || !oldest) return;
    closed.delete(oldest);
    change(oldest, { projections: undefined });
  }

  const actions = {
    openConversation(ref, owner) {
      const key = conversationKey(ref);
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
      const done = establish(ref, generation, owners.length > 0).finally(() => {
        if (get().openingPromiseByConversation[key] === done) {
          change(key, { openingPromiseByConversation: undefined });
        }
      });
      change(key, { openErrorByConversation: undefined, openingPromiseByConversation: done });
      return done;
    },

    async closeConversation(ref, owner) {
      const key = conversationKey(ref);
      const owners = ownersOf(key);
      if (!owners.includes(owner)) return;
      const others = owners.filter((other) => other !== owner);
      if (others.length > 0) {
        change(key, { conversationOwnersByConversation: others });
        return;
      }

      const state = get();
      const row = state.conversations.find((summary) => sameConversation(summary, ref));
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
      if (isLinked) await chat.chatUnsubscribeConversation(ref);
    },

    async loadOlderMessages(ref) {
      const key = conversationKey(ref);
      const cursor = get().projections[key]?.nextCursor;
      if (!cursor) return "stale";
      const generation = generationOf(key);
      const epoch = epochOf(key);
      const overtaken = () => {
        if (generationOf(key) !== generation || !get().projections[key] || !isHeld(key)) {
          return "stale";
        }
        return epochOf(key) === epoch ? null : "superseded";
      };
      try {
        const page = await chat.chatGetOlderMessages(ref, cursor);
        const projection = get().projections[key];
        const reason = overtaken();
        if (reason || !projection) return reason ?? "stale";
        change(key, { projections: prependMessagePage(projection, page) });
        return "loaded";
      } catch (error) {
        const reason = overtaken();
        if (reason) return reason;
        inner.handleApiError(error);
        throw error;
      }
    },
  } satisfies Partial<ChatActions>;

  const assertWritable: InnerOperations["assertWritable"] = (ref) => {
    const state = get();
    const summary = summaryOf(state, ref);
    const row = state.conversations.find((summary) => sameConversation(summary, ref));
    if (!summary) throw new Error("Conversation not found");
    if (
      !state.gatewayOnline ||
      // The list needn't hold an old conversation that is open.
      row?.offline ||
      row?.readOnly ||
      summary.status === "archived" ||
      summary.status === "deleted"
    ) {
      throw new Error("This conversation is read-only");
    }
    return summary;
  };

  return {
    actions,
    inner: {
      assertWritable,

      assertMutable(ref) {
        const summary = assertWritable(ref);
        if (!isIdle(summary)) throw new Error("This conversation is read-only");
        return summary;
      },

      async onceOpen(ref, send) {
        if (conversationKey(ref) in get().openingPromiseByConversation) {
          await actions.openConversation(ref, "command").catch(() => {});
        }
        try {
          return send();
        } finally {
          // On its way it needs no open chat.
          actions.closeConversation(ref, "command").catch(() => {});
        }
      },

      generationOf,
      isHeld,

      refreshProjection(ref, { resubscribe = false, hasGap = false } = {}) {
        const key = conversationKey(ref);
        const generation = generationOf(key);
        const epoch = epochOf(key);
        const isOpen = () =>
          generationOf(key) === generation && key in get().projections && isHeld(key);
        const isLinked = isSubscribed(key) || key in get().openingPromiseByConversation;
        if (!isOpen() || !isLinked) return Promise.resolve();
        const running = refreshes.get(key);
        if (!resubscribe && running?.generation === generation && running.epoch === epoch) {
          running.hasGap ||= hasGap;
          return running.done;
        }
        const refresh: Refresh = { generation, epoch, hasGap, done: Promise.resolve() };
        refreshes.set(key, refresh);
        refresh.done = reread(ref, resubscribe, refresh, isOpen).finally(() => {
          if (refreshes.get(key) === refresh) refreshes.delete(key);
        });
        return refresh.done;
      },

      readingEnd: (key) =>
        (refreshes.get(key)?.done ?? get().openingPromiseByConversation[key])?.catch(() => {}),

      noteApplied(key, frames) {
        for (const reading of readings) if (reading.key === key) reading.frames.push(...frames);
      },

      async reopenForOwners(ref) {
        const key = conversationKey(ref);
        // An opening under way may have read it as it was.
        await get().openingPromiseByConversation[key]?.catch(() => {});
        const [owner] = ownersOf(key);
        if (!owner || isSubscribed(key)) return false;
        await actions.openConversation(ref, owner).catch(() => {});
        return true;
      },
    } satisfies Partial<InnerOperations>,
  };
}

/** What the conversation shows is no longer on its way: the same words are a new message from then on. */
function withoutArrived(
  intents: Readonly<Record<string, SendIntent>> | undefined,
  { identityBridges }: ConversationProjection,
): typeof intents {
  const sent = Object.entries(intents ?? {});
  const left = sent.filter(([turnId]) => !identityBridges.userMessageIdByRunId.has(turnId));
  return left.length < sent.length ? Object.fromEntries(left) : intents;
}

/** The fresh read with the older messages that the page has loaded already. */
function withOlderMessages(
  previous: ConversationProjection,
  bootstrap: ConversationBootstrap,
): ConversationProjection {
  const fresh = projectionFromBootstrap(bootstrap);
  const items = bootstrap.nextCursor === null ? [] : olderThan(previous, bootstrap);
  if (items.length === 0) return fresh;
  // After a long absence the gap between both windows is read first.
  const nextCursor = overlaps(previous, bootstrap) ? previous.nextCursor : bootstrap.nextCursor;
  return prependMessagePage(fresh, { items, nextCursor });
}

const overlaps = (
  previous: ConversationProjection | undefined,
  { messages }: ConversationBootstrap,
): boolean => messages.some(({ id, ordinal }) => previous?.messages.get(id)?.ordinal === ordinal);

function olderThan(
  { messages, liveSegments }: ConversationProjection,
  bootstrap: ConversationBootstrap,
): ConversationMessage[] {
  // Infinity for an empty window: then nothing of what was there can be placed.
  const first = Math.min(...bootstrap.messages.map(({ ordinal }) => ordinal));
  if (!Number.isFinite(first)) return [];
  // A reply that was still under way has gone on since.
  const isEnded = (id: string) => liveSegments.get(id)?.status !== "streaming";
  return [...messages.values()].filter(({ id, ordinal }) => ordinal < first && isEnded(id));
}
