import { beforeEach, expect, test, vi } from "vitest";
import type { ConnectorRecord } from "../../shared/integrations.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { useConnectorsStore } from "./connectors-store.ts";
import { resetHqStores } from "./hq-store.ts";

const store = useConnectorsStore.getState;
const mail = { name: "mail", status: "connected" } as ConnectorRecord;

beforeEach(resetHqStores);

test("the allow-list is written only when it is known, and by one write at a time", async () => {
  const stale = Promise.withResolvers<string[]>();
  const write = vi.fn(async () => {});
  installFakeBridge({
    mcpGetAllowlist: vi.fn().mockResolvedValueOnce(["a"]).mockReturnValueOnce(stale.promise),
    mcpSetAllowlist: write,
  });
  expect(await store().setAllowlist(["x"])).toBe(false);

  await store().loadAllowlist();
  const reading = store().loadAllowlist();
  const writes = [store().setAllowlist(["a", "b"]), store().setAllowlist(["a", "c"])];
  expect(await Promise.all(writes)).toEqual([true, false]);
  stale.resolve(["a"]);
  await reading;
  expect(store().allowlist).toEqual(["a", "b"]);

  resetHqStores();
  expect(await store().setAllowlist(["x"])).toBe(false);
  expect(write.mock.calls).toEqual([[["a", "b"]]]);
});

test("after a write of the allow-list whose answer is lost, only the HQ's own list is built on", async () => {
  const mcpGetAllowlist = vi.fn().mockResolvedValueOnce(["a", "b"]).mockResolvedValueOnce(["b"]);
  const lost = () => Promise.reject(new Error("fetch failed"));
  installFakeBridge({
    mcpGetAllowlist: mcpGetAllowlist.mockImplementation(lost),
    mcpSetAllowlist: lost,
  });
  await store().loadAllowlist();
  await store().setAllowlist(["b"]);
  expect(store()).toMatchObject({ allowlist: ["b"], allowlistError: "fetch failed" });
  await store().setAllowlist(["b", "c"]);
  expect(store().allowlist).toBeNull();
});

test("a read under way doesn't bring a removed connector back, also after a switch of the HQ", async () => {
  const stale = Promise.withResolvers<ConnectorRecord[]>();
  const bridge = installFakeBridge({
    mcpListConnectors: vi.fn().mockResolvedValueOnce([mail]).mockReturnValueOnce(stale.promise),
  });
  store().initConnectorListeners();
  resetHqStores();
  await store().loadConnectors();
  const reading = store().loadConnectors();
  bridge.emit("onMcpStatusChanged", { serverName: "mail", status: "removed" });
  stale.resolve([mail]);
  await reading;
  expect(store()).toMatchObject({ connectors: [], loading: false });
});

test.each([
  ["It comes from a plugin.", "The mail connector comes from a plugin."],
  ["TOKEN=secret is wrong", "Could not remove the connector."],
])("a removal refused with %j is told in our own words", async (refusal, sentence) => {
  installFakeBridge({
    mcpListConnectors: async () => [mail],
    mcpRemoveConnector: () => Promise.reject(new Error(refusal)),
  });
  await store().loadConnectors();
  await expect(store().removeConnector("mail")).rejects.toThrow(sentence);
  expect(store()).toMatchObject({ connectors: [mail], error: expect.stringContaining(sentence) });
});
