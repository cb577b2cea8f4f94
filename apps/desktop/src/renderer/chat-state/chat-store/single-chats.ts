import type { ConversationRef, ConversationSummary } from "../../../shared/conversations.ts";
import { isRecord } from "../../../shared/records.ts";
import { holdHq } from "../../lib/hq-store.ts";
import { mobileError } from "../chat-errors.ts";
import { isComing } from "../coming-chat.ts";
import { conversationKey, conversationRefFromKey, refFor } from "../conversation-keys.ts";
import { chatsWithWords } from "../unsent.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { isOffline } from "./offline.ts";
import type { ChatActions } from "./state.ts";
import { isBehind, rowOf, type Summaries, summaryOf, withRevisionOf } from "./summaries.ts";

/** Each answer by itself would have the whole list gone through, and all at once would hold up the page. */
const CHATS_AT_ONCE = 50;

/** What the HQ says of single chats, wherever the list ends. */
export function singleChats({ chat, get, set, inner }: ChatContext) {
  const isSameHq = holdHq();

  const revisionOf = (ref: ConversationRef) => summaryOf(get(), ref)?.revision ?? 0;

  /** It counts whatever its revision, unless the page has heard more meanwhile: an HQ that was away may have lost its last changes. */
  async function ask(ref: ConversationRef): Promise<ConversationSummary | null> {
    const before = revisionOf(ref);
    const summary = await chat.chatGetConversation(ref);
    if (summary && !summary.offline && isBehind(get(), summary) && revisionOf(ref) === before) {
      set((state) => withRevisionOf(summary, state));
    }
    return summary;
  }

  /** What the user has open or has written in may lie beyond the first page, or be gone. */
  async function findOpenOnes(): Promise<void> {
    const { selectedConversationRef: selected, ensureConversation, findChats } = get();
    // Its user waits to write in it.
    if (selected) await ensureConversation(selected).catch(() => {});
    const open = new Set([...get().openTabKeys, ...chatsWithWords()]);
    await findChats([...open].filter((key) => !isComing(key)).map(conversationRefFromKey));
  }

  /** There may be hundreds. An HQ that is away is asked for them when it is back. */
  async function takeInSteps(
    refs: readonly ConversationRef[],
    read: (ref: ConversationRef) => Promise<ConversationSummary | null>,
  ): Promise<void> {
    for (let start = 0; start < refs.length; start += CHATS_AT_ONCE) {
      if (!isSameHq() || isOffline(get())) return;
      const told = await Promise.all(refs.slice(start, start + CHATS_AT_ONCE).map(read));
      inner.reconcile(...told.flatMap((summary) => summary ?? []));
    }
  }

  async function find(ref: ConversationRef): Promise<ConversationSummary | null> {
    const summary = await ask(ref).catch((error) => {
      if (mobileError(error)?.code === "not_found") return null;
      inner.handleApiError(error);
      throw error;
    });
    if (!summary) inner.purgeConversation(ref);
    return summary;
  }

  async function readSummary(ref: ConversationRef): Promise<void> {
    const summary = await ask(ref);
    if (summary) inner.reconcile(summary);
  }

  return {
    actions: {
      async ensureConversation(ref) {
        const row = rowOf(get(), ref);
        if (row && row.status !== "deleted") return row;
        const summary = await find(ref);
        if (summary) inner.reconcile(summary);
        return summary;
      },

      async findChats(refs) {
        const listed = new Set(get().conversations.map(conversationKey));
        const missing = refs.filter((ref) => !listed.has(conversationKey(ref)));
        let failure: unknown;
        await takeInSteps(missing, (ref) =>
          find(ref).catch((error) => {
            failure = error;
            return null;
          }),
        );
        if (failure) throw failure;
      },
    } satisfies Partial<ChatActions>,
    inner: {
      ask,

      readAgain(rows: Summaries) {
        const isOnShow = (row: ConversationSummary) => inner.isHeld(conversationKey(row));
        // Its user may wait to write in it.
        for (const row of rows.filter(isOnShow)) void inner.refreshSummary(refFor(row));
        const others = rows.filter((row) => !isOnShow(row)).map(refFor);
        void takeInSteps(others, (ref) =>
          ask(ref).catch(() => {
            void inner.refreshSummary(ref);
            return null;
          }),
        );
      },

      findOpenOnes: () => void inner.readSurely("open chats", findOpenOnes).catch(() => {}),

      refreshSummary: (ref) =>
        inner.readSurely(`summary of ${ref.id}`, () => readSummary(ref)).catch(() => {}),

      adoptConflict(ref, error) {
        const conflict = mobileError(error);
        const current = conflict?.details?.current;
        if (conflict?.code !== "revision_conflict" || !isRecord(current)) return null;
        const row = rowOf(get(), ref);
        // The HQ knows nothing of the fields that tell where the page has the row from.
        if (row) {
          const { origin, offline, readOnly } = row;
          inner.reconcile({ ...row, ...current, origin, offline, readOnly });
        }
        return typeof current.revision === "number" ? current.revision : null;
      },
    } satisfies Partial<InnerOperations>,
  };
}
