import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { BrowserInstall, BrowserProfile, BrowserStatus } from "../../shared/hq.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, installFakeBridge, refuse } from "../testing/fake-bridge.ts";
import { useBrowserStore } from "./browser-store.ts";

const store = useBrowserStore.getState;
const IDLE: BrowserInstall = { state: "idle", done: 0, total: 0 };

/** Each read takes the next state, and the last for ever; null fails. */
function startHq(
  states: readonly (BrowserInstall["state"] | null)[],
  browserInstall = async () => IDLE,
) {
  let reads = 0;
  installFakeBridge({
    browserInstall,
    async browserStatus() {
      const state = states[Math.min(reads++, states.length - 1)];
      if (!state) throw new Error("No");
      return { install: { ...IDLE, state } } as BrowserStatus;
    },
  });
  return () => reads;
}

beforeEach(() => {
  vi.useFakeTimers();
  resetHqStores();
});
afterEach(() => vi.useRealTimers());

it.each([
  [["idle", "downloading", "verifying", "done"], 5],
  [["downloading", "failed"], 2],
  [[null, null, null, null, "downloading", null], 10],
] as const)("an install that goes %j is read %i times", async (states, count) => {
  const reads = startHq(states);
  await store().install();
  await store().install();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reads()).toBe(count);
});

it.each([
  ["its page goes", () => store().stopPolling()],
  ["another HQ becomes active", resetHqStores],
])("no poll starts for a request that is answered after %s", async (_, leave) => {
  const reads = startHq(["downloading"]);
  const asked = store().install();
  leave();
  await asked;
  await vi.advanceTimersByTimeAsync(5000);
  expect(reads()).toBe(0);
});

it("an install whose answer was lost is followed like any other", async () => {
  const lost = vi.fn(async () => IDLE).mockRejectedValueOnce(answerLost());
  const reads = startHq(["downloading", "done"], lost);
  void store().install();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([reads(), store().statusError]).toEqual([3, null]);
});

it("a profile whose deletion is refused comes back, with the HQ's reason", async () => {
  const profiles = [{ name: "work" } as BrowserProfile];
  installFakeBridge({ browserProfilesList: async () => profiles });
  await store().loadProfiles("a");
  const refusal = new Error("In use.");
  installFakeBridge({ browserProfilesDelete: () => Promise.reject(refusal) });
  const removal = store().removeProfile("a", "work");
  expect(store().profilesByAgent.a).toEqual([]);
  await expect(removal).rejects.toBe(refusal);
  expect([store().profilesByAgent.a, store().profilesError.a]).toEqual([profiles, "In use."]);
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
  const shown = () => store().profilesByAgent.a?.map(({ name }) => name);
  await store().loadProfiles("a");
  const [mail, news, shop] = held.map((name) => store().removeProfile("a", name));
  answers.get("shop")?.reject(new Error("In use."));
  await expect(shop).rejects.toThrow();
  answers.get("mail")?.resolve();
  await mail;
  expect([shown(), store().profilesError.a]).toEqual([["shop"], "In use."]);
  answers.get("news")?.resolve();
  await news;
  expect(shown()).toEqual(["shop"]);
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
  await store().loadProfiles("a");
  const shop = store().removeProfile("a", "shop");
  await store().removeProfile("a", "mail");
  refusal.reject(new Error("In use."));
  await expect(shop).rejects.toThrow("In use.");
  expect(store().profilesByAgent.a).toEqual([{ name: "shop" }]);
});

it("a deleted profile isn't brought back by a list that was read before", async () => {
  const early = Promise.withResolvers<BrowserProfile[]>();
  const answers = [early.promise];
  installFakeBridge({
    browserProfilesList: async () => answers.pop() ?? [],
    browserProfilesDelete: async () => {},
  });
  const overtaken = store().refreshProfiles("a");
  await store().removeProfile("a", "work");
  early.resolve([{ name: "work" } as BrowserProfile]);
  await overtaken;
  expect(store().profilesByAgent.a).toEqual([]);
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
  const removal = store().removeProfile("a", "work");
  await vi.advanceTimersByTimeAsync(5000);
  expect(store().profilesError.a).toContain("checking");
  isReachable = true;
  await vi.advanceTimersByTimeAsync(20_000);
  await removal;
  expect([store().profilesByAgent.a, store().profilesError.a]).toEqual([[], null]);
});
