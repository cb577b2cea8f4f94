import type { ChatStore } from "../../chat-state/chat-store/state.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { createHqStore } from "../../lib/hq-store.ts";
import { withoutKey } from "../../lib/without.ts";
import { beginVisit, type OfficeState, type Visit } from "./visit.ts";

interface OfficeStore extends OfficeState {
  start(): void;
  /** Lets go of every conversation. Outcomes stay for the next visit. */
  stop(): void;
  forgetOutcome(conversationId: string): void;
}

export const useOfficeStore = createHqStore<OfficeStore>(createOfficeStore);

function createOfficeStore(
  set: (change: Partial<OfficeState>) => void,
  get: () => OfficeStore,
): OfficeStore {
  let visit: Visit | null = null;
  let stopWatchingChat: (() => void) | null = null;

  /** While an outcome is remembered the chat is watched, also when the user is elsewhere. */
  function store(change: Partial<OfficeState>): void {
    set(change);
    if (Object.keys(get().outcomes).length > 0) {
      stopWatchingChat ??= useChatStore.subscribe(watchChat);
    } else {
      stopWatchingChat?.();
      stopWatchingChat = null;
    }
  }

  function forgetOutcome(conversationId: string): void {
    const outcomes = withoutKey(get().outcomes, conversationId);
    if (outcomes === get().outcomes) return;
    store({ outcomes });
    visit?.scheduleCommit();
  }

  function watchChat(chat: ChatStore, before: ChatStore): void {
    const selected = chat.selectedKey;
    const isNew = selected !== before.selectedKey;
    // A chat stays selected while the user is in the office, so going back to it selects nothing.
    const wasShown = before.mainChatSurfaceActive && !chat.mainChatSurfaceActive;
    if (selected && (isNew || wasShown)) forgetOutcome(selected);
  }

  return {
    model: null,
    outcomes: {},
    error: null,

    start() {
      visit ??= beginVisit(get, store);
    },
    stop() {
      visit?.end();
      visit = null;
      set({ model: null, error: null });
    },
    forgetOutcome,
  };
}
