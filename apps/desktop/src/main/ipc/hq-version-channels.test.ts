import { expect, test, vi } from "vitest";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { registerHqVersionChannels } from "./hq-version-channels.ts";
import { createPageCalls } from "./testing/page-calls.ts";

const status = {
  hqId: "hq",
  runningVersion: "1.0.0",
  bundledVersion: "1.0.0",
  relation: "same",
  updated: false,
} as const;

function open(hq: object | null, isActive = true) {
  const { channels, ask } = createPageCalls();
  const restartHq = vi.fn(async () => undefined);
  registerHqVersionChannels(channels, {
    hqId: "hq",
    isActive: async () => isActive,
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
  const hq = {
    health: async () => ({ startedAt: "t" }),
    runtimeStatus: async () => ({ relay: { connection: "connected" } }),
  };
  const ask = (given: object | null) => open(given).ask("gateway:hqVersion");
  expect(await ask(hq)).toEqual({ ...known, startedAt: "t", relay: "connected" });
  const silent = { health: () => Promise.reject(), runtimeStatus: () => Promise.reject() };
  expect(await ask(silent)).toEqual({ ...known, startedAt: null, relay: null });
});

test("only the HQ that the page shows is restarted", async () => {
  const refusal = "The local HQ target changed. Reopen Settings before restarting HQ.";
  const elsewhere = open(null, false);
  await expect(elsewhere.ask("gateway:restart", "hq")).rejects.toThrow(refusal);
  expect(await elsewhere.ask("gateway:hqVersion")).toMatchObject({
    canRestart: false,
    version: null,
  });
  expect(elsewhere.restartHq).not.toHaveBeenCalled();

  const { ask, restartHq } = open(null);
  await expect(ask("gateway:restart", "another")).rejects.toThrow(refusal);
  await ask("gateway:restart", "hq");
  expect(restartHq).toHaveBeenCalledOnce();
});
