import type { SubagentActionResult } from "../../../shared/conversations.ts";
import { createLatest } from "../../../shared/latest.ts";
import { forgetOnReturn } from "../../asking/hq-return.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { untilKnown } from "../../asking/outcome-unknown.ts";
import { draftKey, keepDraft, readDraft } from "../../drafts/drafts.ts";
import { settle } from "../../hq-state/settle.ts";
import { reuse, reuseList } from "../../lib/reuse.ts";
import { isTerminalSubagentStatus, rowStatusOf } from "../subagent-groups.ts";
import { subagentDraft, writtenBehind } from "../subagent-rows.ts";
import { tellIfLeft } from "../tell-if-left.ts";
import type { ChatContext, InnerOperations } from "./context.ts";
import { withMessageShown, withMessageTakenBack } from "./sending.ts";
import {
  type ChatActions,
  type ChatState,
  type ConversationOwnerId,
  initialChatState,
  type SubagentUiState,
} from "./state.ts";

const CLOSED_CARD: SubagentUiState = {
  expanded: false,
  groupCollapsed: false,
  notice: null,
  sending: null,
};

const LIVE_SUBAGENT_POLL_MS = 20_000;

const STOPPED = { ok: true } as const;

const refusalOf = (answer: SubagentActionResult): string | null =>
  answer.ok ? null : answer.reason;

const ownerId = (subagentId: string): ConversationOwnerId => `subagent-live:${subagentId}`;

/**
 * The selected conversation's sub-agents. The conversation of each is open while a card or the panel
 * shows it live.
 */
export function subagents(context: ChatContext) {
  const { chat, get, set, after, now, randomId, inner } = context;
  /** How many cards and panels show a sub-agent live. */
  const holders = new Map<string, number>();
  const latest = createLatest();

  const cardOf = (id: string) => get().subagentUi[id] ?? CLOSED_CARD;
  const isSubscribed = (id: string) => id in get().subscribedConversations;

  const changeCard = (id: string, changes: Partial<SubagentUiState>) =>
    set(({ subagentUi }) => ({
      subagentUi: { ...subagentUi, [id]: { ...CLOSED_CARD, ...subagentUi[id], ...changes } },
    }));

  /** The sentence for a request that failed. */
  const failureOn = (id: string, error: unknown) => {
    const said = ipcErrorMessage(error);
    forgetOnReturn(error, () => cardOf(id).notice === said && changeCard(id, { notice: null }));
    return said;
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

  const open = (id: string) =>
    get()
      .openConversation(id, ownerId(id))
      .catch(() => {});

  const close = (id: string) =>
    void get()
      .closeConversation(id, ownerId(id))
      .catch(() => {});

  const actions = {
    async refreshSubagents() {
      const selected = get().selectedKey;
      if (!selected) {
        setList(initialChatState.subagents);
        return;
      }
      const reading = latest.begin();
      const isSelected = () => get().selectedKey === selected;
      const ended = (error: string | null) => reuse(get().subagentsRead, { error });
      try {
        const list = await chat.subagentsList(selected);
        if (!isSelected() || !reading.isNews()) return;
        setList(reuseList(get().subagents, list), { subagentsRead: ended(null) });
      } catch (error) {
        if (isSelected() && reading.isLast()) set({ subagentsRead: ended(ipcErrorMessage(error)) });
        inner.handleApiError(error);
      }
    },

    subscribeSubagent(id) {
      if (!holders.has(id) && !get().selectedKey) return;
      holders.set(id, (holders.get(id) ?? 0) + 1);
      void open(id);
    },

    unsubscribeSubagent(id) {
      const held = holders.get(id);
      if (!held) return;
      holders.set(id, held - 1);
      // A card that is put down and up again while the page is drawn must not lose its frames.
      queueMicrotask(() => {
        if (holders.get(id) !== 0) return;
        holders.delete(id);
        close(id);
      });
    },

    isSubagentSubscribed: (id) => Boolean(holders.get(id)) && isSubscribed(id),

    loadSubagentTranscript(id) {
      context.change(id, { openErrorByConversation: undefined });
      return open(id);
    },

    async stopSubagent(id) {
      const { selectedKey: selected } = get();
      const isStopped = async () => {
        const list = await chat.subagentsList(selected ?? "");
        const entry = list.find((one) => one.id === id);
        return entry && isTerminalSubagentStatus(rowStatusOf(entry.status)) && STOPPED;
      };
      changeCard(id, { notice: null });
      const stopping = settle(() => chat.subagentStop(id), isStopped);
      const told = untilKnown(stopping, (notice) => changeCard(id, { notice }));
      const notice = await told.then(refusalOf, (error) => failureOn(id, error));
      changeCard(id, { notice });
      if (notice !== null) tellIfLeft(get(), selected, "Stopping a sub-agent", notice);
      await get().refreshSubagents();
    },

    async resumeSubagent(id, message, { answering = false } = {}) {
      const { selectedKey: selected } = get();
      const typed = draftKey(...subagentDraft(selected, id));
      const requestId = randomId();
      const entry = get().subagents.find((subagent) => subagent.id === id);
      // A sub-agent that waits for an answer takes it into its running turn.
      const isParked = answering || entry?.status === "waiting_input";
      const isShownAtOnce = !isParked && actions.isSubagentSubscribed(id);
      changeCard(id, { sending: message, notice: null });
      if (isShownAtOnce) {
        const submittedAt = new Date(now()).toISOString();
        const intent = { turnId: requestId, text: message, submittedAt };
        context.change(id, (state) => withMessageShown(state, id, intent));
      }

      const resuming = settle(() => chat.subagentResume(id, message, requestId));
      const notice = await resuming.then(refusalOf, (error) => failureOn(id, error));
      if (notice !== null) {
        tellIfLeft(get(), selected, "Your message to a sub-agent", notice);
        context.change(id, (state) => withMessageTakenBack(state, id, requestId));
        changeCard(id, { sending: null, notice });
        return false;
      }
      keepDraft(typed, writtenBehind(message, readDraft(typed, "")) || undefined);
      changeCard(id, { sending: null, notice: null });
      // An answer to a question begins no turn whose frame would tell of it.
      await Promise.all([get().refreshSubagents(), inner.refreshProjection(id).catch(() => {})]);
      return true;
    },

    toggleSubagent: (id) => changeCard(id, { expanded: !cardOf(id).expanded }),
    toggleSubagentGroup: (id) => changeCard(id, { groupCollapsed: !cardOf(id).groupCollapsed }),
    dismissSubagentNotice: (id) => changeCard(id, { notice: null }),
  } satisfies Partial<ChatActions>;

  return {
    actions,
    inner: {
      clearSubagents() {
        latest.outdate();
        const held = [...holders.keys()];
        holders.clear();
        held.forEach(close);
        // What has begun no turn by now may never do so.
        for (const { id } of get().subagents) {
          context.change(id, { ordinarySendIntentsByConversation: undefined });
        }
        const { subagents, subagentsRead } = initialChatState;
        // What is on its way mustn't go out a second time, and why it failed is still to be read.
        const kept = Object.entries(get().subagentUi)
          .filter(([, { sending, notice }]) => sending !== null || notice !== null)
          .map(([id, { sending, notice }]) => [id, { ...CLOSED_CARD, sending, notice }]);
        setList(subagents, { subagentsRead, subagentUi: Object.fromEntries(kept) });
      },
    } satisfies Partial<InnerOperations>,
  };
}
