import { expect, test } from "vitest";
import type { NeedsYouItem } from "../../shared/work.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { useNeedsYouStore, visibleNeedsYou } from "./needs-you-store.ts";

test("the last good list of what waits for the user stays", async () => {
  const item = (id: string, createdAt: string) => ({ id, createdAt }) as NeedsYouItem;
  const { load } = useNeedsYouStore.getState();
  installFakeBridge({ needsYouList: async () => ({ items: [item("b", "2"), item("a", "1")] }) });
  await load();
  installFakeBridge({ needsYouList: () => Promise.reject(new Error("HQ not running")) });
  await load();
  const { items, snooze } = useNeedsYouStore.getState();
  expect(useNeedsYouStore.getState()).toMatchObject({ available: true, error: "HQ not running" });
  expect(items.map(({ id }) => id)).toEqual(["a", "b"]);

  snooze("a", 100);
  const { snoozedUntil } = useNeedsYouStore.getState();
  expect(visibleNeedsYou(items, snoozedUntil, 99).map(({ id }) => id)).toEqual(["b"]);
  expect(visibleNeedsYou(items, snoozedUntil, 100)).toHaveLength(2);
});
