import type { ChatStore } from "../../chat-state/chat-store/state.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { createHqStore } from "../../hq-state/hq-store.ts";
import { withoutKey } from "../../lib/without.ts";
import { forgetEnded } from "./outcomes.ts";
import { beginVisit, type OfficeState, type Visit } from "./visit.ts";

interface OfficeStore extends OfficeState {
  start(): void;
  /** Lets go of every conversation. Outcomes and sprite kinds stay for the next visit. */
  stop(): void;
  setBubbleCap(bubbleCap: number): void;
  forgetOutcome(conversationId: string): void;
}

export const useOfficeStore = createHqStore<OfficeStore>((set, get) => {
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

  function storeOutcomes(outcomes: OfficeState["outcomes"]): void {
    if (outcomes === get().outcomes) return;
    store({ outcomes });
    visit?.scheduleCommit();
  }

  const forgetOutcome = (id: string) => storeOutcomes(withoutKey(get().outcomes, id));

  function watchChat(chat: ChatStore, before: ChatStore): void {
    const selected = chat.selectedConversationRef?.id;
    if (selected && selected !== before.selectedConversationRef?.id) forgetOutcome(selected);
    if (chat.conversations !== before.conversations) {
      storeOutcomes(forgetEnded(get().outcomes, chat.conversations));
    }
  }

  return {
    model: null,
    outcomes: {},
    kinds: {},
    bubbleCap: 12,
    error: null,

    start() {
      visit ??= beginVisit(get, store);
    },
    stop() {
      visit?.end();
      visit = null;
      set({ model: null, error: null });
    },
    setBubbleCap(bubbleCap) {
      if (bubbleCap === get().bubbleCap) return;
      set({ bubbleCap });
      visit?.scheduleCommit();
    },
    forgetOutcome,
  };
});
