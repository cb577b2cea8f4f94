// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { NeedsYouItem } from "../../shared/work.ts";
import { useNeedsYouStore } from "../hq-state/needs-you-store.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { sayWhatWaits } from "./say-what-waits.ts";

const item = (id: string): NeedsYouItem => ({
  id,
  kind: "goal",
  agentId: "robin",
  agentName: "Robin",
  title: id,
  createdAt: id,
  ref: {},
});

test("what waited before the start isn't called out, and what comes then is by its name", async () => {
  vi.useFakeTimers();
  const heard: string[] = [];
  document.ariaNotify = (text) => heard.push(text);
  const waiting = [item("Old"), item("Older")];
  installFakeBridge({ needsYouList: async () => ({ items: waiting }) });
  const read = async () => {
    await useNeedsYouStore.getState().load();
    await vi.advanceTimersByTimeAsync(2000);
  };
  const stop = sayWhatWaits();
  await read();
  expect(heard).toEqual([]);

  // The page is built anew.
  stop();
  sayWhatWaits();
  waiting.push(item("New"));
  await read();
  expect(heard).toEqual([expect.stringMatching(/^Robin needs you: .*New/)]);
});
