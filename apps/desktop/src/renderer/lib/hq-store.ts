import { create, type StateCreator, type StoreApi, type UseBoundStore } from "zustand";
import { combine } from "zustand/middleware";

const resets = new Set<() => void>();

/**
 * A store that mirrors the active HQ. When another HQ becomes the active one it is built anew, with
 * new actions, and what the old actions still write goes nowhere: a late answer of the old HQ can't
 * reach the page. So take an action from the store when it is needed, and keep none for later.
 */
export function createHqStore<State>(build: StateCreator<State>): UseBoundStore<StoreApi<State>> {
  const begin: StateCreator<State> = (set, get, store) => {
    const isActive = holdHq();
    const setWhileActive = (...change: Parameters<typeof set>) => {
      if (isActive()) set(...change);
    };
    return build(setWhileActive as typeof set, get, store);
  };
  const store = create<State>()(begin);
  onHqSwitch(() => store.setState(begin(store.setState, store.getState, store), true));
  return store;
}

/** The same from what it holds at first and what it does, each of which is written down once. */
export const createHqStoreWith = <Data extends object, Actions extends object>(
  data: Data,
  actions: StateCreator<Data, [], [], Actions>,
) => createHqStore(combine(data, actions));

/** For what a module remembers of the active HQ outside such a store. */
export function onHqSwitch(forget: () => void): void {
  resets.add(forget);
}

let switches = 0;
onHqSwitch(() => {
  switches += 1;
});

/** Answers a test that stays true for as long as the HQ that is active now. */
export function holdHq(): () => boolean {
  const own = switches;
  return () => own === switches;
}

/** Another HQ has become the active one: the page forgets all that it knew of the last. */
export function resetHqStores(): void {
  for (const reset of resets) reset();
}
