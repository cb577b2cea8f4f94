import { compareText } from "../../shared/compare.ts";
import { createLatest } from "../../shared/latest.ts";
import type { NeedsYouItem } from "../../shared/work.ts";
import { ipcErrorMessage, isAnswerLost } from "../asking/ipc-error.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { reuseList } from "../lib/reuse.ts";

const UNREAD = {
  /** Oldest first. */
  items: [] as readonly NeedsYouItem[],
  /** The HQ keeps such a list. */
  available: false,
  /** One read has ended, well or not. */
  loaded: false,
  error: null as string | null,
  snoozedUntil: {} as Readonly<Record<string, number>>,
  /** The keyboard focus is wanted at the next item, and the inbox hasn't moved it yet. */
  focusRequest: false,
};

export const useNeedsYouStore = createHqStoreWith(UNREAD, (set, get) => {
  const latest = createLatest();

  async function load(): Promise<void> {
    const reading = latest.begin();
    try {
      const answer = await api.needsYouList();
      if (!reading.isNews()) return;
      const items = (answer?.items ?? []).toSorted((a, b) => compareText(a.createdAt, b.createdAt));
      const ids = new Set(items.map(({ id }) => id));
      const snoozed = Object.entries(get().snoozedUntil).filter(([id]) => ids.has(id));
      set({
        items: reuseList(get().items, items),
        // What was settled and needs the user again is news, also under its old id.
        snoozedUntil: Object.fromEntries(snoozed),
        available: answer !== null,
        loaded: true,
        error: null,
      });
    } catch (error) {
      if (!reading.isNews()) return;
      // Where this stands is a button to try again, so it doesn't advise that.
      const sentence = isAnswerLost(error) ? "HQ could not do this now." : ipcErrorMessage(error);
      set({ loaded: true, error: sentence });
    }
  }

  return {
    load,
    async resolve(id: string): Promise<void> {
      latest.outdate();
      set({ items: get().items.filter((item) => item.id !== id) });
      await load();
    },
    snooze(id: string, until: number): void {
      set({ snoozedUntil: { ...get().snoozedUntil, [id]: until } });
    },
    requestFocusNext(): void {
      set({ focusRequest: true });
    },
  };
});

export function visibleNeedsYou(
  items: readonly NeedsYouItem[],
  snoozedUntil: Readonly<Record<string, number>>,
  now: number = Date.now(),
): NeedsYouItem[] {
  return items.filter(({ id }) => (snoozedUntil[id] ?? 0) <= now);
}
