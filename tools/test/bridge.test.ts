import { event, oneWay, request } from "@orvanta/desktop/shared/bridge-kinds.ts";
import { expect, test } from "vitest";
import { unservedMethods } from "./bridge.ts";

test("a method without a handler and an event that nobody pushes are named", () => {
  const table = {
    read: request("read"),
    early: request("early"),
    write: request("write"),
    leave: oneWay("leave"),
    onChange: event("change"),
    onEnd: event("end"),
    plugins: { list: request("list"), remove: request("remove") },
  };
  const source = `
    channels.handle(
      bridge.read, () => 1);
    ipcMain.handle(bridge.early.channel, () => 1);
    channels.handle(plugins.list, () => []);
    refusals.set(bridge.write, refusal);
    push(bridge.onChange, 1);
  `;
  expect(unservedMethods(table, source)).toEqual([
    "No handler is registered for bridge.write",
    "No handler is registered for bridge.leave",
    "Nothing pushes bridge.onEnd",
    "No handler is registered for bridge.plugins.remove",
  ]);
});
