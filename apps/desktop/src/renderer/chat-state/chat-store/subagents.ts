import type { AcceptedFrame, MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import type { SubagentActionResult } from "../../../shared/conversations.ts";
import { createLatest, type Latest } from "../../../shared/latest.ts";
import { draftKey, keepDraft, readDraft } from "../../hq-state/drafts.ts";
import { settle, settleBySending } from "../../hq-state/settle.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { untilKnown } from "../../lib/outcome-unknown.ts";
import { reuse, reuseList } from "../../lib/reuse.ts";
import { conversationKey, hqConversation, keyOrNull } from "../conversation-keys.ts";
import { isTerminalSubagentStatus, rowStatusOf } from "../subagent-groups.ts";
import { subagentDraft, subagentSent } from "../subagent-rows.ts";
import { tellIfLeft } from "../tell-if-left.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import {
  type ChatActions,
  type ChatState,
  type ConversationOwnerId,
  initialChatState,
  type SubagentUiState,
} from "./state.ts";
import {
  appendRow,
  applyChildFrame,
  inStepWithFrames,
  mergeTranscript,
  pendingRowId,
  type Transcript,
} from "./subagent-transcript.ts";

/** The cards and panels that show a sub-agent live. */
interface Hold {
  holders: number;
}

const CLOSED_CARD: SubagentUiState = {
  expanded: false,
  groupCollapsed: false,
  transcriptLoaded: false,
  transcriptFailure: null,
  notice: null,
  sending: false,
};

const LIVE_SUBAGENT_POLL_MS = 20_000;

const STOPPED = { ok: true } as const;

const refusalOf = (answer: SubagentActionResult): string | null =>
  answer.ok ? null : answer.reason;

/** A message whose answer was still awaited when its page ended. */
const NONE_SENT = { message: "", requestId: "" };

const ownerId = (subagentId: string): ConversationOwnerId => `subagent-live:${subagentId}`;

/** The selected conversation's sub-agents; a sub-agent's id is also that of its own conversation. */
export function subagents(context: ChatContext) {
  const { subagentApi, get, set, after, now, randomId, inner } = context;
  const holds = new Map<string, Hold>();
  /** The rows that the page added to a transcript itself and the HQ hasn't listed yet. */
  const localRows = new Map<string, Set<string>>();
  const latest = createLatest();
  /** Of the transcripts on show: each is read again with every turn that ends, also while it is read. */
  const transcriptReads = new Map<string, Latest>();

  const cardOf = (id: string) => get().subagentUi[id] ?? CLOSED_CARD;
  const isSubscribed = (id: string) =>
    conversationKey(hqConversation(id)) in get().subscribedConversations;
  const at = () => new Date(now()).toISOString();

  const change = (id: string, changes: Partial<SubagentUiState>) =>
    set(({ subagentUi }) => ({
      subagentUi: { ...subagentUi, [id]: { ...CLOSED_CARD, ...subagentUi[id], ...changes } },
    }));

  const sayOn = (id: string) => (notice: string) => change(id, { notice });

  const localRowsOf = (id: string): Set<string> => {
    const rows = localRows.get(id) ?? new Set();
    localRows.set(id, rows);
    return rows;
  };

  const transcriptReadsOf = (id: string): Latest => {
    const reads = transcriptReads.get(id) ?? createLatest();
    transcriptReads.set(id, reads);
    return reads;
  };

  let stopPolling: (() => void) | null = null;
  function poll(): void {
    stopPolling = after(LIVE_SUBAGENT_POLL_MS, () => {
      poll();
      void get().refreshSubagents();
    });
  }

  /** The list is read again and again while one of its sub-agents hasn't finished. */
  function setList(
    subagents: ChatState["subagents"],
    more: Partial<Pick<ChatState, "subagentsRead" | "subagentUi">> = {},
  ): void {
    set({ subagents, ...more });
    const isLive = subagents.some(({ status }) => !isTerminalSubagentStatus(rowStatusOf(status)));
    if (isLive && !stopPolling) poll();
    if (!isLive) {
      stopPolling?.();
      stopPolling = null;
    }
  }

  /** Resolves with true once the sub-agent's conversation is live for this hold. */
  async function open(id: string, hold: Hold): Promise<boolean> {
    await get()
      .openConversation(hqConversation(id), ownerId(id))
      .catch(() => {});
    return holds.get(id) === hold && isSubscribed(id);
  }

  const close = (id: string) =>
    void get()
      .closeConversation(hqConversation(id), ownerId(id))
      .catch(() => {});

  async function reload(id: string): Promise<void> {
    const list = get().refreshSubagents();
    if (transcriptReads.has(id)) await get().loadSubagentTranscript(id, true);
    await list;
  }

  const actions = {
    async refreshSubagents() {
      const selected = get().selectedConversationRef;
      if (!selected) {
        setList(initialChatState.subagents);
        return;
      }
      const reading = latest.begin();
      const isSelected = () =>
        keyOrNull(get().selectedConversationRef) === conversationKey(selected);
      const ended = (error: string | null) => reuse(get().subagentsRead, { error });
      try {
        const list = await subagentApi().subagentsList(selected.id);
        if (!isSelected() || !reading.isNews()) return;
        setList(reuseList(get().subagents, list), { subagentsRead: ended(null) });
      } catch (error) {
        if (isSelected() && reading.isLast()) set({ subagentsRead: ended(ipcErrorMessage(error)) });
        inner.handleApiError(error);
      }
    },

    subscribeSubagent(id) {
      const held = holds.get(id);
      if (held) {
        held.holders += 1;
        if (isSubscribed(id)) return;
        void open(id, held).then((live) => (live ? get().refreshSubagents() : undefined));
        return;
      }
      if (!get().selectedConversationRef) return;
      const hold = { holders: 1 };
      holds.set(id, hold);
      void open(id, hold);
    },

    unsubscribeSubagent(id) {
      const hold = holds.get(id);
      if (!hold || hold.holders === 0) return;
      hold.holders -= 1;
      // A card that is put down and up again while the page is drawn must not lose its frames.
      queueMicrotask(() => {
        if (holds.get(id) !== hold || hold.holders > 0) return;
        holds.delete(id);
        close(id);
        transcriptReads.delete(id);
        change(id, { transcriptLoaded: false, transcriptFailure: null });
      });
    },

    isSubagentSubscribed: (id) => Boolean(holds.get(id)?.holders) && isSubscribed(id),

    async loadSubagentTranscript(id, force = false) {
      if (cardOf(id).transcriptLoaded && !force) return;
      const reads = transcriptReadsOf(id);
      const reading = reads.begin();
      const isOnShow = () => transcriptReads.get(id) === reads;
      change(id, { transcriptFailure: null });
      try {
        const page = await subagentApi().conversationMessages(id);
        if (!isOnShow() || !reading.isNews()) return;
        inner.flushFrames();
        const rows = localRowsOf(id);
        const key = conversationKey(hqConversation(id));
        const stored = isSubscribed(id)
          ? inStepWithFrames(page.items, get().projections[key])
          : page.items;
        const merged = mergeTranscript(cardOf(id).transcript ?? [], stored, (row) => rows.has(row));
        localRows.set(id, new Set(merged.local.map((row) => row.id)));
        change(id, { transcript: merged.transcript, transcriptLoaded: true });
      } catch (error) {
        if (isOnShow() && reading.isLast()) {
          change(id, { transcriptFailure: ipcErrorMessage(error) });
        }
      }
    },

    async stopSubagent(id) {
      const { selectedConversationRef: selected } = get();
      const isStopped = async () => {
        const list = await subagentApi().subagentsList(selected?.id ?? "");
        const entry = list.find((one) => one.id === id);
        return entry && isTerminalSubagentStatus(rowStatusOf(entry.status)) && STOPPED;
      };
      change(id, { notice: null });
      const stopping = settle(() => subagentApi().subagentStop(id), isStopped);
      const notice = await untilKnown(stopping, sayOn(id)).then(refusalOf, ipcErrorMessage);
      change(id, { notice });
      if (notice !== null) tellIfLeft(get(), selected, "Stopping a sub-agent", notice);
      await get().refreshSubagents();
    },

    async resumeSubagent(id, message, { answering = false } = {}) {
      const { selectedConversationRef: selected } = get();
      const typed = draftKey(...subagentDraft(selected, id));
      const sent = subagentSent(selected, id);
      const last = readDraft(sent, NONE_SENT);
      // It may have arrived: as the same request it does so only once.
      const isRepeated = last.message === message;
      const requestId = isRepeated ? last.requestId : randomId();
      const rowId = pendingRowId(requestId);
      keepDraft(sent, { message, requestId });
      const entry = get().subagents.find((subagent) => subagent.id === id);
      // A sub-agent that waits for an answer takes it into its running turn.
      const isParked = answering || entry?.status === "waiting_input";
      const isShownAtOnce = !isParked && !isRepeated && actions.isSubagentSubscribed(id);
      change(id, { sending: true, notice: null });
      if (isShownAtOnce) {
        localRowsOf(id).add(rowId);
        change(id, {
          transcript: appendRow(cardOf(id).transcript ?? [], {
            id: rowId,
            conversationId: id,
            turnId: requestId,
            runId: requestId,
            role: "user",
            status: "completed",
            content: { type: "user", text: message },
            createdAt: at(),
            updatedAt: at(),
          }),
        });
      }

      // The HQ takes a request once, and answers as often as it is asked.
      const request = () => subagentApi().subagentResume(id, message, requestId);
      const notice = await untilKnown(settleBySending(request), sayOn(id)).then((answer) => {
        keepDraft(sent, undefined);
        return refusalOf(answer);
      }, ipcErrorMessage);
      if (notice !== null) {
        tellIfLeft(get(), selected, "Your message to a sub-agent", notice);
        localRowsOf(id).delete(rowId);
        change(id, {
          sending: false,
          notice,
          ...(isShownAtOnce && {
            transcript: cardOf(id).transcript?.filter((row) => row.id !== rowId),
          }),
        });
        return false;
      }
      // What was written behind it meanwhile stays.
      const written = readDraft(typed, "").trimStart();
      if (written.startsWith(message)) {
        keepDraft(typed, written.slice(message.length).trimStart() || undefined);
      }
      change(id, { sending: false, notice: null });
      await reload(id);
      return true;
    },

    toggleSubagent: (id) => change(id, { expanded: !cardOf(id).expanded }),
    toggleSubagentGroup: (id) => change(id, { groupCollapsed: !cardOf(id).groupCollapsed }),
    dismissSubagentNotice: (id) => change(id, { notice: null }),
  } satisfies Partial<ChatActions>;

  function rememberAccepted(id: string, frame: AcceptedFrame): void {
    const rows = localRowsOf(id);
    if (frame.requestId !== undefined && rows.delete(pendingRowId(frame.requestId))) {
      rows.add(frame.userMessageId);
    }
    rows.add(frame.assistantMessageId);
  }

  return {
    actions,
    inner: {
      clearSubagents() {
        latest.outdate();
        const held = [...holds.keys()];
        holds.clear();
        localRows.clear();
        transcriptReads.clear();
        held.forEach(close);
        const { subagents, subagentsRead } = initialChatState;
        // What is on its way mustn't go out a second time, and why it failed is still to be read.
        const kept = Object.entries(get().subagentUi)
          .filter(([, { sending, notice }]) => sending || notice !== null)
          .map(([id, { sending, notice }]) => [id, { ...CLOSED_CARD, sending, notice }]);
        setList(subagents, { subagentsRead, subagentUi: Object.fromEntries(kept) });
      },

      catchUpSubagent(id) {
        if (transcriptReads.has(id)) void get().loadSubagentTranscript(id, true);
      },

      applySubagentFrames(id, frames: readonly MobileSequencedFrame[]) {
        if (!holds.has(id) || frames.length === 0) return;
        for (const frame of frames) if (frame.type === "accepted") rememberAccepted(id, frame);
        const transcript = frames.reduce<Transcript>(
          (rows, frame) => applyChildFrame(rows, frame, at()),
          cardOf(id).transcript ?? [],
        );
        change(id, { transcript });
        if (frames.some(({ type }) => type === "done" || type === "error")) void reload(id);
      },
    } satisfies Partial<InnerOperations>,
  };
}
