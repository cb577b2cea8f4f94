import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { BrowserProfile } from "../../shared/hq.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, installFakeBridge, refuse } from "../testing/fake-bridge.ts";
import { useAgentProfilesStore } from "./agent-profiles-store.ts";

const store = useAgentProfilesStore.getState;
const names = () =>
  store().profiles.flatMap(({ name }) => (store().leaving.includes(name) ? [] : name));

beforeEach(() => {
  vi.useFakeTimers();
  resetHqStores();
});
afterEach(() => vi.useRealTimers());

it("a profile whose deletion is refused comes back, with the HQ's reason", async () => {
  const profiles = [{ name: "work" } as BrowserProfile];
  installFakeBridge({ browserProfilesList: async () => profiles });
  await store().load("a");
  const refusal = new Error("In use.");
  installFakeBridge({ browserProfilesDelete: () => Promise.reject(refusal) });
  const removal = store().remove("a", "work");
  expect(names()).toEqual([]);
  await expect(removal).rejects.toBe(refusal);
  expect([names(), store().error]).toEqual([["work"], "In use."]);
});

it("of several deletions each has its own outcome", async () => {
  let held = ["mail", "news", "shop"];
  const answers = new Map(held.map((name) => [name, Promise.withResolvers<void>()]));
  installFakeBridge({
    browserProfilesList: async () => held.map((name) => ({ name }) as BrowserProfile),
    async browserProfilesDelete(_, name) {
      await answers.get(name)?.promise;
      held = held.filter((other) => other !== name);
    },
  });
  await store().load("a");
  const [mail, news, shop] = held.map((name) => store().remove("a", name));
  answers.get("shop")?.reject(new Error("In use."));
  await expect(shop).rejects.toThrow();
  answers.get("mail")?.resolve();
  await mail;
  expect([names(), store().error]).toEqual([["shop"], "In use."]);
  answers.get("news")?.resolve();
  await news;
  expect(names()).toEqual(["shop"]);
});

it("a refused deletion brings back no other profile that was deleted since it began", async () => {
  const refusal = Promise.withResolvers<void>();
  const profiles = ["mail", "shop"].map((name) => ({ name }) as BrowserProfile);
  installFakeBridge({
    browserProfilesList: vi
      .fn((): Promise<BrowserProfile[]> => refuse("Busy."))
      .mockResolvedValueOnce(profiles),
    browserProfilesDelete: (_, name) => (name === "shop" ? refusal.promise : Promise.resolve()),
  });
  await store().load("a");
  const shop = store().remove("a", "shop");
  await store().remove("a", "mail");
  refusal.reject(new Error("In use."));
  await expect(shop).rejects.toThrow("In use.");
  expect(names()).toEqual(["shop"]);
});

it("a deleted profile isn't brought back by a list that was read before", async () => {
  const early = Promise.withResolvers<BrowserProfile[]>();
  const work = [{ name: "work" } as BrowserProfile];
  const answers = [work, early.promise];
  installFakeBridge({
    browserProfilesList: async () => answers.shift() ?? [],
    browserProfilesDelete: async () => {},
  });
  await store().load("a");
  const overtaken = store().refresh("a");
  await store().remove("a", "work");
  early.resolve(work);
  await overtaken;
  expect(names()).toEqual([]);
});

it("a deletion whose answer was lost is shown once it is known", async () => {
  let isReachable = true;
  const browserProfilesList = async () => {
    if (!isReachable) throw new Error("HQ is not reachable.");
    return [];
  };
  installFakeBridge({
    browserProfilesList,
    browserProfilesDelete: () => {
      isReachable = false;
      return Promise.reject(answerLost());
    },
  });
  await store().load("a");
  const removal = store().remove("a", "work");
  await vi.advanceTimersByTimeAsync(5000);
  expect(store().error).toContain("checking");
  isReachable = true;
  await vi.advanceTimersByTimeAsync(20_000);
  await removal;
  expect([names(), store().error]).toEqual([[], null]);
});
