import type { ConversationSummary } from "../../../shared/conversations.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { newestReply } from "../../chat-state/projection/replies.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { createNeedsYouNudge } from "../../hq-state/needs-you-nudge.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";
import { watchHqStatus } from "../../hq-state/use-gateway-status.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { deriveOffice, shareCharacters } from "../model/derive.ts";
import type { OfficeInput, OfficeModel, Outcomes, RunOutcome } from "../model/model.ts";
import { createHolds, selectLiveWanted } from "./holds.ts";
import {
  authoritativeRows,
  isFirstListPending,
  OFFICE_SOURCES,
  projectionOf,
  readLiveDetails,
  readOfficeInput,
  unreadAgents,
} from "./office-input.ts";
import { outcomeOf, withOutcomes } from "./outcomes.ts";
import { createUnheardRuns } from "./unheard-runs.ts";

const COMMIT_DEBOUNCE_MS = 100;

export interface OfficeState {
  /** Null while the office isn't on show. */
  readonly model: OfficeModel | null;
  readonly outcomes: Outcomes;
  /** Why the list of chats could not be read. */
  readonly error: string | null;
}

export type Visit = ReturnType<typeof beginVisit>;

/** Follows the page's stores for as long as the office is on show, and keeps its model up to date. */
export function beginVisit(get: () => OfficeState, set: (change: Partial<OfficeState>) => void) {
  let isOver = false;
  let commitTimer: ReturnType<typeof setTimeout> | undefined;
  const holds = createHolds(scheduleCommit);
  const { held } = holds;
  /** By held conversation: the run whose end is no news any more. */
  const told = new Map<string, string | undefined>();
  let asking: readonly string[] = [];
  const workRequested = new Set<string>();
  const needsYou = createNeedsYouNudge();
  const unheardRuns = createUnheardRuns(rememberEnd, scheduleCommit);
  let pagesGeneration = useChatStore.getState().conversationListGeneration;
  /** By agent: what ends it. */
  const follows = new Map<string, () => void>();

  function scheduleCommit(): void {
    if (isOver || commitTimer !== undefined || document.hidden) return;
    commitTimer = setTimeout(commit, COMMIT_DEBOUNCE_MS);
  }

  function commit(): void {
    commitTimer = undefined;
    if (isFirstListPending() && get().error === null) return;
    noticeFirstPage();
    const conversations = authoritativeRows(held);
    const ended = takeEndedRuns();

    const before = get();
    const outcomes = withOutcomes(before.outcomes, ended);
    const live = readLiveDetails(held);
    const input = readOfficeInput({ conversations, live, outcomes });
    const model = shareCharacters(before.model, deriveOffice(input));
    if (model !== before.model || outcomes !== before.outcomes) set({ model, outcomes });

    holds.sync(selectLiveWanted(model, conversations));
    noteOldRuns(conversations);
    unheardRuns.look(conversations, (id) => held.has(id));
    if (hasNewQuestion(live)) needsYou.nudge();
    requestMissingWork(input);
    for (const id of unreadAgents(conversations)) {
      if (!follows.has(id)) follows.set(id, useChatStore.getState().followChatsOf(id));
    }
  }

  function rememberEnd(ended: RunOutcome): void {
    if (isOver) return;
    set({ outcomes: withOutcomes(get().outcomes, [ended]) });
    scheduleCommit();
  }

  function noticeFirstPage(): void {
    const { conversationListGeneration, conversations } = useChatStore.getState();
    if (conversationListGeneration === pagesGeneration) return;
    pagesGeneration = conversationListGeneration;
    // With the HQ back, what it didn't answer is asked for again.
    workRequested.clear();
    unheardRuns.begin(conversations, get().outcomes);
    if (get().error !== null) set({ error: null });
  }

  /** What a conversation has kept from an earlier opening ended before this hold began. */
  function noteOldRuns(conversations: readonly ConversationSummary[]): void {
    for (const id of told.keys()) if (!held.has(id)) told.delete(id);
    for (const { id, activeTurnId } of conversations) {
      if (!held.has(id) || told.has(id)) continue;
      const projection = projectionOf(id);
      const runId = projection && newestReply(projection)?.runId;
      told.set(id, runId === activeTurnId ? undefined : runId);
    }
  }

  function takeEndedRuns(): RunOutcome[] {
    return [...told].flatMap(([id, runId]) => {
      const projection = projectionOf(id);
      const ended = projection && outcomeOf(projection);
      if (!ended || ended.runId === runId) return [];
      told.set(id, ended.runId);
      return ended;
    });
  }

  function hasNewQuestion(live: OfficeInput["live"]): boolean {
    const known = asking;
    asking = Object.keys(live).filter((id) => live[id]?.phase === "asking");
    return asking.some((id) => !known.includes(id));
  }

  function requestMissingWork({ agents, work }: OfficeInput): void {
    for (const { id } of agents) {
      if (id in work || workRequested.has(id)) continue;
      workRequested.add(id);
      void useWorkStore.getState().load(id);
    }
  }

  async function loadFirstPage(): Promise<void> {
    const { loadConversations } = useChatStore.getState();
    const error = await loadConversations().then(() => null, ipcErrorMessage);
    if (isOver) return;
    set({ error });
    scheduleCommit();
  }

  const subscriptions = OFFICE_SOURCES.map((store) => store.subscribe(scheduleCommit));
  subscriptions.push(watchHqStatus());
  document.addEventListener("visibilitychange", scheduleCommit);
  void useNeedsYouStore.getState().load();
  void loadFirstPage();
  // What the page already knows is shown at once.
  if (!document.hidden) commit();

  return {
    scheduleCommit,
    end() {
      isOver = true;
      clearTimeout(commitTimer);
      needsYou.cancel();
      for (const end of [...subscriptions, ...follows.values()]) end();
      document.removeEventListener("visibilitychange", scheduleCommit);
      holds.end();
    },
  };
}
