import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { createSettingsStore, type SettingsStore } from "../settings/settings-store.ts";
import { registerHqVersionChannels } from "./hq-version-channels.ts";
import { createPageCalls } from "./testing/page-calls.ts";

let dir: string;
let settings: SettingsStore;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), "orvanta-own-hq-"));
  settings = createSettingsStore(dir);
});
afterEach(() => rmSync(dir, { recursive: true }));

const status = {
  hqId: "hq",
  runningVersion: "1.0.0",
  bundledVersion: "1.0.0",
  relation: "same",
  updated: false,
} as const;

function open(hq: object | null) {
  const { channels, ask } = createPageCalls();
  const restartHq = vi.fn(async () => undefined);
  registerHqVersionChannels(channels, {
    hqId: "hq",
    settings,
    supervisor: {
      versionStatus: status,
      getClient: async () => hq as GatewayManagementClient | null,
    },
    readLocalLabel: async () => "Studio",
    restartHq,
    refreshChat: async () => undefined,
  });
  return { ask, restartHq };
}

test("the settings show what can be found out about the HQ", async () => {
  const known = { hqId: "hq", displayName: "Studio", canRestart: true, version: status };
  const hq = (connection: string) => ({
    health: async () => ({ startedAt: "t" }),
    runtimeStatus: async () => ({ relay: { connection } }),
  });
  const ask = (given: object | null) => open(given).ask("gateway:hqVersion");
  expect(await ask(hq("connected"))).toEqual({ ...known, startedAt: "t", relay: "connected" });
  expect(await ask(hq("dreaming"))).toEqual({ ...known, startedAt: "t", relay: null });
  const silent = { health: () => Promise.reject(), runtimeStatus: () => Promise.reject() };
  expect(await ask(silent)).toEqual({ ...known, startedAt: null, relay: null });
});

test("only the HQ that the page shows is restarted", async () => {
  const { ask, restartHq } = open(null);
  const refusal = "The local HQ target changed. Reopen Settings before restarting HQ.";
  await expect(ask("gateway:restart", "another")).rejects.toThrow(refusal);
  await settings.set({ gatewayConnection: { mode: "relay" } });
  await expect(ask("gateway:restart", "hq")).rejects.toThrow(refusal);
  expect(await ask("gateway:hqVersion")).toMatchObject({ canRestart: false, version: null });
  expect(restartHq).not.toHaveBeenCalled();

  await settings.set({ gatewayConnection: undefined });
  await ask("gateway:restart", "hq");
  expect(restartHq).toHaveBeenCalledOnce();
});
