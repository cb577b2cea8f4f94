import type { ConversationSummary } from "../../../shared/conversations.ts";
import { isRecord } from "../../../shared/records.ts";
import { holdHq } from "../../lib/hq-store.ts";
import { mobileError } from "../chat-errors.ts";
import { isComing } from "../coming-chat.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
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

  const revisionOf = (key: ConversationKey) => summaryOf(get(), key)?.revision ?? 0;

  /** It counts whatever its revision, unless the page has heard more meanwhile: an HQ that was away may have lost its last changes. */
  async function ask(key: ConversationKey): Promise<ConversationSummary | null> {
    const before = revisionOf(key);
    const summary = await chat.chatGetConversation(refOf(key));
    if (summary && !summary.offline && isBehind(get(), summary) && revisionOf(key) === before) {
      set((state) => withRevisionOf(summary, state));
    }
    return summary;
  }

  /** What the user has open or has written in may lie beyond the first page, or be gone. */
  async function findOpenOnes(): Promise<void> {
    const { selectedKey: selected, ensureConversation, findChats } = get();
    // Its user waits to write in it.
    if (selected) await ensureConversation(selected).catch(() => {});
    const open = new Set([...get().openTabKeys, ...chatsWithWords()]);
    await findChats([...open].filter((key) => !isComing(key)));
  }

  /** There may be hundreds. An HQ that is away is asked for them when it is back. */
  async function takeInSteps(
    keys: readonly ConversationKey[],
    read: (key: ConversationKey) => Promise<ConversationSummary | null>,
  ): Promise<void> {
    for (let start = 0; start < keys.length; start += CHATS_AT_ONCE) {
      if (!isSameHq() || isOffline(get())) return;
      const told = await Promise.all(keys.slice(start, start + CHATS_AT_ONCE).map(read));
      inner.reconcile(...told.flatMap((summary) => summary ?? []));
    }
  }

  async function find(key: ConversationKey): Promise<ConversationSummary | null> {
    const summary = await ask(key).catch((error) => {
      if (mobileError(error)?.code === "not_found") return null;
      inner.handleApiError(error);
      throw error;
    });
    if (!summary) inner.purgeConversation(key);
    return summary;
  }

  async function readSummary(key: ConversationKey): Promise<void> {
    const summary = await ask(key);
    if (summary) inner.reconcile(summary);
  }

  return {
    actions: {
      async ensureConversation(key) {
        const row = rowOf(get(), key);
        if (row && row.status !== "deleted") return row;
        const summary = await find(key);
        if (summary) inner.reconcile(summary);
        return summary;
      },

      async findChats(keys) {
        const listed = new Set(get().conversations.map(({ id }) => id));
        const missing = keys.filter((key) => !listed.has(key));
        let failure: unknown;
        await takeInSteps(missing, (key) =>
          find(key).catch((error) => {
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
        const isOnShow = (row: ConversationSummary) => inner.isHeld(row.id);
        // Its user may wait to write in it.
        for (const row of rows.filter(isOnShow)) void inner.refreshSummary(row.id);
        const others = rows.filter((row) => !isOnShow(row)).map(({ id }) => id);
        void takeInSteps(others, (key) =>
          ask(key).catch(() => {
            void inner.refreshSummary(key);
            return null;
          }),
        );
      },

      findOpenOnes: () => void inner.readSurely("open chats", findOpenOnes).catch(() => {}),

      refreshSummary: (key) =>
        inner.readSurely(`summary of ${key}`, () => readSummary(key)).catch(() => {}),

      adoptConflict(key, error) {
        const conflict = mobileError(error);
        const current = conflict?.details?.current;
        if (conflict?.code !== "revision_conflict" || !isRecord(current)) return null;
        const row = rowOf(get(), key);
        if (row) inner.reconcile({ ...row, ...current });
        return typeof current.revision === "number" ? current.revision : null;
      },
    } satisfies Partial<InnerOperations>,
  };
}
