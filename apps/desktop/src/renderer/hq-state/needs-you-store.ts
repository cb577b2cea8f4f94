import { compareText } from "../../shared/compare.ts";
import type { NeedsYouItem } from "../../shared/work.ts";
import { api } from "../lib/bridge.ts";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
import { reuseList } from "../lib/reuse.ts";
import { createHqStore } from "./hq-store.ts";

interface NeedsYouStore {
  /** Oldest first. */
  readonly items: readonly NeedsYouItem[];
  /** The HQ keeps such a list. */
  readonly available: boolean;
  /** One read has ended, well or not. */
  readonly loaded: boolean;
  readonly error: string | null;
  readonly snoozedUntil: Readonly<Record<string, number>>;
  /** Grows with each wish to move the keyboard focus to the next item. */
  readonly focusRequest: number;
  load(): Promise<void>;
  resolve(id: string): Promise<void>;
  snooze(id: string, until: number): void;
  requestFocusNext(): void;
}

export const useNeedsYouStore = createHqStore<NeedsYouStore>((set, get) => {
  let started = 0;
  /** Reads up to this one are out of date: they would bring a settled item back. */
  let outdated = 0;

  return {
    items: [],
    available: false,
    loaded: false,
    error: null,
    snoozedUntil: {},
    focusRequest: 0,

    async load() {
      const own = ++started;
      try {
        const answer = await api().needsYouList();
        if (own <= outdated) return;
        outdated = own;
        const items = (answer?.items ?? []).toSorted((a, b) =>
          compareText(a.createdAt, b.createdAt),
        );
        set({
          items: reuseList(get().items, items),
          available: answer !== null,
          loaded: true,
          error: null,
        });
      } catch (error) {
        if (own > outdated) set({ loaded: true, error: ipcErrorMessage(error) });
      }
    },
    async resolve(id) {
      outdated = started;
      set({ items: get().items.filter((item) => item.id !== id) });
      await get().load();
    },
    snooze(id, until) {
      set({ snoozedUntil: { ...get().snoozedUntil, [id]: until } });
    },
    requestFocusNext() {
      set({ focusRequest: get().focusRequest + 1 });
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
