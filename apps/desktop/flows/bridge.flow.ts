import { expect, test } from "vitest";
import { bridge } from "../src/shared/bridge-contract.ts";
import type { BridgeMethod } from "../src/shared/bridge-kinds.ts";
import { startApp } from "./support/app.ts";

const { plugins, ...ungrouped } = bridge;
const methods = Object.entries<BridgeMethod>({ ...ungrouped, ...plugins });
const channelsOf = (...kinds: BridgeMethod["kind"][]) =>
  methods.flatMap(([, { kind, channel }]) => (kinds.includes(kind) ? [channel] : []));

test("the main process answers every request of the bridge and hears every message", async () => {
  const { control } = await startApp();
  const { answered, heard } = await control.channels();
  expect(channelsOf("request", "chatRequest").filter((name) => !answered.includes(name))).toEqual(
    [],
  );
  expect(channelsOf("oneWay").filter((name) => !heard.includes(name))).toEqual([]);
});
