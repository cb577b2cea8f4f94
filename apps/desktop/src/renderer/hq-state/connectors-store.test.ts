import { beforeEach, expect, test, vi } from "vitest";
import type { ConnectorRecord } from "../../shared/integrations.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, failure, installFakeBridge } from "../testing/fake-bridge.ts";
import { followConnectors, useConnectorsStore } from "./connectors-store.ts";

const store = useConnectorsStore.getState;
const mail = { name: "mail", status: "connected" } as ConnectorRecord;

beforeEach(resetHqStores);

test("the allow-list is changed as it stands at the HQ, one change after the other", async () => {
  let held = ["a"];
  installFakeBridge({
    mcpGetAllowlist: async () => held,
    async mcpSetAllowlist(patterns) {
      held = [...patterns];
      if (held.includes("lost")) throw answerLost();
    },
  });
  await store().loadAllowlist();
  held = ["a", "elsewhere"];
  const add = (pattern: string) => store().changeAllowlist((patterns) => [...patterns, pattern]);
  await Promise.all([add("b"), add("lost")]);
  expect([held, store().allowlist]).toEqual(Array(2).fill(["a", "elsewhere", "b", "lost"]));

  installFakeBridge({ mcpGetAllowlist: () => Promise.reject(new Error("HQ not running")) });
  await expect(add("c")).rejects.toThrow("HQ not running");
  expect(store().allowlistError).toBe("HQ not running");
});

test("a read under way doesn't bring a removed connector back, also after a switch of the HQ", async () => {
  const stale = Promise.withResolvers<ConnectorRecord[]>();
  const bridge = installFakeBridge({
    mcpListConnectors: vi.fn().mockResolvedValueOnce([mail]).mockReturnValueOnce(stale.promise),
  });
  followConnectors();
  resetHqStores();
  await store().loadConnectors();
  const reading = store().loadConnectors();
  bridge.emit("onMcpStatusChanged", { serverName: "mail", status: "removed" });
  stale.resolve([mail]);
  await reading;
  expect(store()).toMatchObject({ connectors: [], loading: false });
});

test("what is told of a connector before the first read doesn't pass for a list without any", async () => {
  const bridge = installFakeBridge({ mcpListConnectors: async () => [mail] });
  followConnectors();
  bridge.emit("onMcpStatusChanged", { serverName: "mail", status: "connected" });
  expect(store().loaded).toBe(false);
  await expect.poll(() => store()).toMatchObject({ connectors: [mail], loaded: true });
});

test("a link to sign in stays while the status is told that it was read with", async () => {
  const waiting = { ...mail, status: "awaiting_authorization", authUrl: "https://a.test" } as const;
  const bridge = installFakeBridge({
    mcpListConnectors: vi
      .fn()
      .mockResolvedValueOnce([waiting])
      .mockReturnValue(new Promise(vi.fn())),
  });
  followConnectors();
  await store().loadConnectors();
  bridge.emit("onMcpStatusChanged", { serverName: "mail", status: waiting.status });
  expect(store().connectors).toEqual([waiting]);
  bridge.emit("onMcpStatusChanged", { serverName: "mail", status: "needs_reauth" });
  expect(store().connectors).toEqual([{ ...mail, status: "needs_reauth" }]);
});

test.each([
  ["fromPlugin", "The mail connector comes from a plugin."],
  [undefined, "Could not remove the connector."],
] as const)("a removal refused as %j is told in our own words", async (kind, sentence) => {
  installFakeBridge({
    mcpListConnectors: async () => [mail],
    mcpRemoveConnector: () => Promise.reject(failure("TOKEN=secret is wrong", kind)),
  });
  await store().loadConnectors();
  await expect(store().removeConnector("mail")).rejects.toThrow(sentence);
  expect(store()).toMatchObject({ connectors: [mail], error: expect.stringContaining(sentence) });
});

test("why a change was refused stays said when the list can't be read again after it", async () => {
  const refuse = () => Promise.reject(new Error("HQ is busy."));
  const answers = { connectors: [mail], allowlist: ["a"] };
  let reads = 0;
  const read = async <Key extends keyof typeof answers>(key: Key) => {
    reads += 1;
    if (reads <= 3) return answers[key];
    await new Promise((resolve) => setTimeout(resolve));
    throw new Error("HQ did not answer.");
  };
  installFakeBridge({
    mcpListConnectors: () => read("connectors"),
    mcpRemoveConnector: refuse,
    mcpGetAllowlist: () => read("allowlist"),
    mcpSetAllowlist: refuse,
  });
  await store().loadConnectors();
  await store().loadAllowlist();
  await expect(store().changeAllowlist(() => [])).rejects.toThrow("HQ is busy.");
  await expect.poll(() => reads).toBe(4);
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(store()).toMatchObject({ allowlist: ["a"], allowlistError: "HQ is busy." });

  await expect(store().removeConnector("mail")).rejects.toThrow("Could not remove");
  await expect.poll(() => store().loading).toBe(false);
  expect(store().error).toMatch("Could not remove");
});
