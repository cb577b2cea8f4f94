/*
 * Lists, creates, edits, archives and removes conversations, and reads their messages page by
 * page. Edits, archiving and restoring go through `log.change`, whose draft raises the revision
 * and announces the result. Creating, removing and redating write to the store directly and so
 * send their events themselves. On reading, a finished message comes as it is stored, while a
 * streaming one is rebuilt from its frames. Conversations are paged by a cursor of time and id,
 * messages by their ordinal.
 */
import { randomUUID } from "node:crypto";
import {
  type ConversationBootstrap,
  type ConversationMessage,
  type HqConversationSummary,
  type MessagePage,
  UNTITLED,
} from "@orvanta/desktop/shared/conversations.ts";
import { isRecord, parseJson } from "@orvanta/desktop/shared/records.ts";
import { conflict, Failure, found, invalid } from "../failure.ts";
import type { AgentStore } from "../store/agent-store.ts";
import type { ConversationStore, StoredMessage } from "../store/conversation-store.ts";
import type { ConversationLog } from "./conversation-log.ts";
import { replyEvents } from "./reply-events.ts";

/**
 * For the first page in `bootstrap`; `messages` takes its limit from the caller.
 */
const PAGE_SIZE = 100;

export type Conversations = ReturnType<typeof createConversations>;

/** What people do to conversations besides talking in them. */
export function createConversations(dependencies: {
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly agents: AgentStore;
  readonly onEvent: (type: string, conversationId: string) => void;
  /** Refuses while work that is planned needs the conversation. */
  readonly beforeArchive: (conversationId: string) => void;
  /** Removes what else belongs to the conversation. */
  readonly onRemoved: (conversationId: string) => void;
}) {
  const { store, log, agents, onEvent, beforeArchive, onRemoved } = dependencies;

  const get = (id: string): HqConversationSummary => found(store.summary(id), "The conversation");

  // Guards against overwriting a change the caller hasn't seen: whoever read revision 4 is refused
  // once another change has made it 5. The failure carries the current summary, so the caller can
  // try again without a further read.
  const atRevision = (summary: HqConversationSummary, revision: number) => {
    if (summary.revision === revision) return;
    throw new Failure("revision_conflict", "The conversation has changed.", {
      retryable: true,
      details: { current: summary },
    });
  };

  /** A running reply's events are the frames so far, so a read holds exactly `lastSeq`. */
  const whole = ({ message, firstSeq }: StoredMessage): ConversationMessage =>
    message.status === "streaming"
      ? {
          ...message,
          content: {
            type: "assistant",
            events: replyEvents(store.framesAfter(message.conversationId, firstSeq)),
          },
        }
      : message;

  const page = (id: string, before: number, limit: number) => {
    const messages = store.messagesBefore(id, before, limit).map(whole);
    // Relies on the store giving the oldest message first. A page that starts at ordinal 151 gives
    // the cursor "151"; one that starts at 1, or is empty, gives null and ends the paging.
    const oldest = messages[0]?.ordinal ?? 1;
    return { messages, nextCursor: oldest > 1 ? String(oldest) : null };
  };

  return {
    get,

    list(options: { agentId: string | null; limit: number; cursor: string | null }) {
      const { agentId, limit, cursor } = options;
      const after = cursor ? readCursor(cursor) : null;
      // One more than asked for shows whether another page exists. With a limit of 20, a 21st item
      // is dropped and the cursor is made from the 20th; with exactly 20 items there is no cursor.
      const items = store.list({ agentId, after, limit: limit + 1 });
      const last = items.length > limit ? items[limit - 1] : undefined;
      return { items: items.slice(0, limit), nextCursor: last ? writeCursor(last) : null };
    },

    create(agentId: string, requestId: string): HqConversationSummary {
      // A repeated request gets the conversation that the first one made, with no second insert or
      // event.
      const known = store.summaryByRequest(requestId);
      if (known) return known;
      // The store's change time replaces the `updatedAt` from `newConversation`, so it has to come
      // after the spread.
      const summary = { ...newConversation(agents.get(agentId)), updatedAt: store.changeTime() };
      store.insert(summary, requestId);
      onEvent("conversation:changed", summary.id);
      return summary;
    },

    patch(
      id: string,
      revision: number,
      fields: Pick<Partial<HqConversationSummary>, "title" | "effort">,
    ) {
      return log.change(id, (draft) => {
        // Checked inside the change, on the summary that the patch builds on, so nothing can come
        // between the check and the write.
        atRevision(draft.summary, revision);
        draft.patch(fields);
        draft.announce();
        // Read again through the getter: this is the patched summary, with the revision that the
        // next edit must name.
        return draft.summary;
      });
    },

    remove(id: string, revision: number) {
      const summary = get(id);
      atRevision(summary, revision);
      if (summary.status === "running") {
        throw new Failure("conversation_busy", "A reply is still running in this conversation.", {
          retryable: true,
        });
      }
      // The event goes last, after the conversation and what belongs to it have been removed.
      store.remove(id);
      onRemoved(id);
      onEvent("conversation:deleted", id);
      return { id, deletedAt: new Date().toISOString() };
    },

    archive(id: string): HqConversationSummary {
      const summary = get(id);
      // Archiving twice keeps the first `archivedAt` and makes no new revision.
      if (summary.status === "archived") return summary;
      // Refuses by throwing. It runs before the check for a running reply, so its reason is the
      // one given when both apply.
      beforeArchive(id);
      if (summary.status === "running") {
        throw conflict("A reply is still running in this conversation.", "running");
      }
      return log.change(id, (draft) => {
        draft.patch({ status: "archived", archivedAt: new Date().toISOString() });
        draft.announce();
        return draft.summary;
      });
    },

    /** Those of an agent that was removed. Without a time they can't be restored. */
    archiveAllOf(agentId: string): void {
      // The limit stands for no limit. Each chat then gets a change of its own, whatever its
      // status, even while a reply is running.
      const chats = store.list({ agentId, limit: Number.MAX_SAFE_INTEGER });
      for (const { id } of chats) {
        log.change(id, (draft) => {
          draft.patch({ status: "archived", archivedAt: null });
          draft.announce();
        });
      }
    },

    restore(id: string): HqConversationSummary {
      const summary = get(id);
      if (summary.status !== "archived") return summary;
      // The missing agent is what blocks a restore; `archivedAt` isn't looked at.
      if (!agents.find(summary.agentId)) {
        throw conflict("The agent of this conversation was removed.", "agent_removed");
      }
      return log.change(id, (draft) => {
        draft.patch({ status: "idle", archivedAt: null });
        draft.announce();
        return draft.summary;
      });
    },

    /** Dates back chats that a wrong clock has left in the future. They keep their order, on top. */
    bringBackFromAhead(): void {
      // Read once, so that all new times count from the same moment: three chats get now, now plus
      // 1 ms and now plus 2 ms, in the order the store gives them.
      const now = Date.now();
      const timeAt = (place: number) => new Date(now + place).toISOString();
      for (const [place, chat] of store.changedAhead(timeAt(0)).entries()) {
        // Bypasses `log.change`, so the revision is raised by hand.
        store.update({ ...chat, revision: chat.revision + 1, updatedAt: timeAt(place) });
        onEvent("conversation:changed", chat.id);
      }
    },

    bootstrap(id: string): ConversationBootstrap<HqConversationSummary> {
      // Read first, and nothing is awaited before the answer is complete, so messages, inputs and
      // `throughSeq` describe the same moment. A client can go on with the frames after
      // `throughSeq`.
      const conversation = get(id);
      return {
        conversation,
        ...page(id, Number.MAX_SAFE_INTEGER, PAGE_SIZE),
        pendingInputs: store.inputs(id),
        throughSeq: conversation.lastSeq,
        queuePaused: conversation.pendingScheduling === "paused",
        queueRevision: conversation.queueRevision,
      };
    },

    messages(id: string, options: { limit: number; before: string | null }): MessagePage {
      const { lastSeq } = get(id);
      const before = options.before ? Number(options.before) : Number.MAX_SAFE_INTEGER;
      // Text that isn't a number becomes NaN and is refused here, as are fractions.
      if (!Number.isSafeInteger(before)) throw invalid("Unknown cursor.");
      const { messages, nextCursor } = page(id, before, options.limit);
      return { items: messages, nextCursor, throughSeq: lastSeq };
    },
  };
}

/**
 * `lastSeq` starts at 0 because the log adds one before use: the first frame gets number 1. The
 * queue's revision counts in the same way.
 */
export function newConversation(agent: { readonly id: string; readonly name: string }) {
  const now = new Date().toISOString();
  return {
    id: randomUUID(),
    agentId: agent.id,
    agentName: agent.name,
    title: UNTITLED,
    revision: 1,
    status: "idle",
    activeTurnId: null,
    lastSeq: 0,
    lastMessagePreview: null,
    createdAt: now,
    updatedAt: now,
    effort: null,
    pendingCount: 0,
    pendingScheduling: "running",
    queueRevision: 0,
  } satisfies HqConversationSummary;
}

/**
 * Base64url needs no escaping inside a URL.
 */
const writeCursor = ({ updatedAt, id }: HqConversationSummary): string =>
  Buffer.from(JSON.stringify({ updatedAt, id })).toString("base64url");

/**
 * A cursor comes back from outside, so both fields are checked and copied one by one; whatever
 * else the JSON holds is dropped.
 */
function readCursor(cursor: string): { updatedAt: string; id: string } {
  const value = parseJson(Buffer.from(cursor, "base64url").toString());
  if (isRecord(value) && typeof value.updatedAt === "string" && typeof value.id === "string") {
    return { updatedAt: value.updatedAt, id: value.id };
  }
  throw invalid("Unknown cursor.");
}
