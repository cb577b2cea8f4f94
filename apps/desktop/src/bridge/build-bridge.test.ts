import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { bridge, companionBridge } from "../shared/bridge-contract.ts";
import { buildBridge, type PageChannels } from "./build-bridge.ts";

function bridgeWith(invoke: PageChannels["invoke"] = async () => undefined) {
  const events = new EventEmitter();
  const channels = Object.assign(events, { invoke, send: vi.fn() });
  return { api: buildBridge(bridge, channels), channels, events };
}

test("a method passes its arguments on unchanged, also one of a group", async () => {
  const invoke = vi.fn(async () => ({ value: "answer" }));
  const { api, channels } = bridgeWith(invoke);
  expect(await api.plugins.remove("weather")).toBe("answer");
  expect(invoke).toHaveBeenLastCalledWith("plugins:remove", "weather");
  api.companionHide();
  expect(channels.send).toHaveBeenCalledWith("companion:hide");
});

test("a failed request rejects with what the page is told of it", async () => {
  const failure = { message: "x", kind: "superseded" };
  const refused = bridgeWith(async () => ({ failure }));
  await expect(refused.api.chatListConversations()).rejects.toEqual(failure);
});

test("each subscription ends alone and sees only the message's arguments", () => {
  const { api, events } = bridgeWith();
  const [first, second] = [vi.fn(), vi.fn()];
  const stop = api.onGatewayEvent(first);
  api.onGatewayEvent(second);
  events.emit("gateway:event", { sender: "the shell's event" }, "agent:changed", "{}");
  stop();
  events.emit("gateway:event", {}, "agent:removed", "{}");
  expect(first.mock.calls).toEqual([["agent:changed", "{}"]]);
  expect(second).toHaveBeenCalledTimes(2);
});

test("the companion window gets two methods", () => {
  const { channels } = bridgeWith();
  expect(Object.keys(buildBridge(companionBridge, channels))).toEqual([
    "onCompanionPet",
    "companionHide",
  ]);
});
