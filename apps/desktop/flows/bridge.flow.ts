import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { bridge } from "../src/shared/bridge-contract.ts";
import type { BridgeMethod } from "../src/shared/bridge-kinds.ts";
import { startApp } from "./support/app.ts";

const { plugins, ...ungrouped } = bridge;
const methods = Object.entries<BridgeMethod>({ ...ungrouped, ...plugins });
const ofKind = (...kinds: BridgeMethod["kind"][]) =>
  methods.filter(([, { kind }]) => kinds.includes(kind));
const channelsOf = (...kinds: BridgeMethod["kind"][]) =>
  ofKind(...kinds).map(([, { channel }]) => channel);

test("the main process answers every request of the bridge and hears every message", async () => {
  const { control } = await startApp();
  const { answered, heard } = await control.channels();
  expect(channelsOf("request", "chatRequest").filter((name) => !answered.includes(name))).toEqual(
    [],
  );
  expect(channelsOf("oneWay").filter((name) => !heard.includes(name))).toEqual([]);
});

// No run raises them all, so this one reads the source.
test("every event of the bridge is pushed somewhere", () => {
  const source = globSync(join(import.meta.dirname, "../src/main/**/*.ts"))
    .filter((path) => !/\.test\.ts$|[\\/]testing[\\/]/.test(path))
    .map((path) => readFileSync(path, "utf8"))
    .join("\n");
  const named = new Set(Array.from(source.matchAll(/\bbridge\.(\w+)/g), ([, name]) => name));
  expect(ofKind("event").filter(([name]) => !named.has(name))).toEqual([]);
});
