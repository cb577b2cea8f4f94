import { expect, test, vi } from "vitest";
import { bridge } from "../../shared/bridge-contract.ts";
import type { Outcome } from "../../shared/failure-kinds.ts";
import { GatewayHttpError } from "../lib/failures.ts";
import { type ChannelCall, createChannelRegistry, type RawChannels } from "./channel-registry.ts";
import { answerIn } from "./testing/page-calls.ts";

const MAIN = 1;
const COMPANION = 2;
const OTHER = 3;

function registry() {
  const calls = new Map<string, (call: ChannelCall, ...args: unknown[]) => unknown>();
  const raw: RawChannels = {
    handle: (channel, handler) => void calls.set(channel, handler),
    on: (channel, listener) => void calls.set(channel, listener),
  };
  const channels = createChannelRegistry({
    raw,
    isCompanionSender: ({ id }) => id === COMPANION,
    isMainWindowSender: ({ id }) => id === MAIN,
  });
  const call = async (from: number, channel: string, ...args: unknown[]) =>
    answerIn((await calls.get(channel)?.({ sender: { id: from } }, ...args)) as Outcome<unknown>);
  return { channels, call };
}

test("the companion window reaches no handler", async () => {
  const { channels, call } = registry();
  const [get, cancel] = [vi.fn(() => ({})), vi.fn()];
  channels.handle(bridge.settingsGet, get);
  channels.on(bridge.chatCancel, cancel);
  await expect(call(COMPANION, "settings:get")).rejects.toThrow("Not allowed from the Pet window.");
  call(COMPANION, "chat:cancel");
  expect(get).not.toHaveBeenCalled();
  expect(cancel).not.toHaveBeenCalled();

  call(OTHER, "settings:get");
  call(OTHER, "chat:cancel", "conversation", "turn", 7);
  expect(get).toHaveBeenCalledOnce();
  expect(cancel).toHaveBeenCalledWith("conversation", "turn", 7);
});

test("what changes accounts or the HQ is for the main window alone", async () => {
  const { channels, call } = registry();
  const [reset, restart] = [vi.fn(() => true), vi.fn()];
  channels.handle(bridge.hqReset, reset);
  channels.handle(bridge.gatewayRestart, restart);
  expect(await call(OTHER, "hq:reset")).toBe(false);
  await expect(call(OTHER, "gateway:restart", "id")).rejects.toThrow(
    "Not allowed from this window.",
  );
  expect(reset).not.toHaveBeenCalled();
  expect(await call(MAIN, "hq:reset")).toBe(true);
});

test("a page is told one sentence, and the log the rest, but for what the page sent", async () => {
  const { channels, call } = registry();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  channels.handle(bridge.credentialsSet, async (_, key) => {
    throw new GatewayHttpError(400, "setCredential", `{"error":"Refused.","given":"${key}"}`);
  });
  for (const key of ["sk-123456", "sk-654321"]) {
    await expect(call(MAIN, "credentials:set", "work", key)).rejects.toThrow(/^Refused\.$/);
  }
  expect(warn.mock.calls).toEqual([
    [expect.stringMatching(/^\[page\] credentials:set.*"given":"…"/)],
  ]);
});

test("a failure that goes on costs one line, and one that comes back another", async () => {
  const { channels, call } = registry();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  let isUp = false;
  channels.handle(bridge.goalsList, async () => {
    if (!isUp) throw new Error("No HQ");
    return null;
  });
  // Other agents' goals may be read all the while.
  for (const [agent, isAnswered, lines] of [
    ["a", false, 1],
    ["b", true, 1],
    ["a", false, 1],
    ["a", true, 1],
    ["a", false, 2],
  ] as const) {
    isUp = isAnswered;
    await Promise.allSettled([call(MAIN, "goals:list", agent)]);
    expect(warn).toHaveBeenCalledTimes(lines);
  }
});

test("a call counts as under way until its answer, also a failed one", async () => {
  const { channels, call } = registry();
  const answer = Promise.withResolvers<void>();
  channels.handle(bridge.whatsappStartPairing, () => answer.promise);
  const pairing = call(MAIN, "whatsapp:startPairing", "app");
  expect(channels.isAnswering()).toBe(true);
  answer.reject(new Error("refused"));
  await expect(pairing).rejects.toThrow("refused");
  await expect.poll(() => channels.isAnswering()).toBe(false);
});
