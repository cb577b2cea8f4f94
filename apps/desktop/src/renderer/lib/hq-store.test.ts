/*
 * Checks that a reset empties a store and shuts out writes of actions begun before it.
 */
import { expect, test } from "vitest";
import { createHqStore, resetHqStores } from "./hq-store.ts";

test("after a switch a store is empty, and a late answer of the old HQ stays out", async () => {
  const store = createHqStore<{
    name: string | null;
    load(answer: Promise<string>): Promise<void>;
  }>((set) => ({ name: null, load: async (answer) => set({ name: await answer }) }));
  await store.getState().load(Promise.resolve("first"));
  // Left open across the reset, so that the old action writes last.
  const late = Promise.withResolvers<string>();
  const lateRead = store.getState().load(late.promise);

  resetHqStores();
  expect(store.getState().name).toBeNull();
  // Fetched anew, since actions from before the reset no longer write.
  await store.getState().load(Promise.resolve("second"));
  late.resolve("first");
  await lateRead;
  expect(store.getState().name).toBe("second");
});
