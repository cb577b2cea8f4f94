import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startRelay } from "../../../../../tools/cloud/src/relay/relay.ts";
import type { GatewayRelayInput } from "../../shared/hq.ts";
import { createActiveHq, type LocalHq } from "../hq-connection/active-hq/active-hq.ts";
import type { RemoteGatewaySecrets } from "../hq-connection/active-hq/endpoint.ts";
import {
  memorySettings,
  SECRETS,
  startDevelopmentHq,
} from "../hq-connection/testing/development-hq.ts";
import { saveGatewayRelayConnection, testGatewayRelayConnection } from "./relay-connection.ts";
import { normalizeGatewayRelayInput } from "./relay-input.ts";
import { checkRemoteHq } from "./remote-check.ts";
import { storeRemoteHq } from "./store-remote-hq.ts";

const input: GatewayRelayInput = {
  managementBaseUrl: "https://new.example",
  managementToken: "new-management",
  chatToken: "new-chat",
};

test("typed details are trimmed, and the chat's address follows from the other", () => {
  const typed = { managementBaseUrl: " https://hq.example:8443/base// ", chatToken: " c " };
  const blank = { name: " ", chatBaseUrl: " ", relayCredential: " " };
  expect(normalizeGatewayRelayInput({ ...input, ...typed, ...blank }, "now")).toStrictEqual({
    profile: {
      mode: "relay",
      managementBaseUrl: "https://hq.example:8443/base",
      chatBaseUrl: "wss://hq.example:8443",
      updatedAt: "now",
    },
    secrets: { managementToken: "new-management", chatToken: "c" },
  });
});

test.each<[Partial<GatewayRelayInput>, string]>([
  [{ managementBaseUrl: " / ", managementToken: "" }, "Management URL is required"],
  [{ managementBaseUrl: "hq.example" }, "Management URL is invalid"],
  [{ managementBaseUrl: "file:///etc" }, "Management URL is invalid"],
  [{ managementBaseUrl: "https://ada:pw@hq.example" }, "Management URL is invalid"],
  [{ managementBaseUrl: "https://hq.example?" }, "Management URL is invalid"],
  [{ managementToken: " ", chatToken: "" }, "Management token is required"],
  [{ chatToken: "", chatBaseUrl: "?" }, "Chat token is required"],
  [{ chatBaseUrl: "ws+unix:/run/socket" }, "Chat URL is invalid"],
  [{ chatBaseUrl: "wss://hq.example#top" }, "Chat URL is invalid"],
])("%j is refused", (change, message) => {
  expect(() => normalizeGatewayRelayInput({ ...input, ...change }, "now")).toThrow(message);
});

test("an HQ behind a relay passes only with both addresses, both tokens and the credential", async () => {
  const folder = await mkdtemp(join(tmpdir(), "orvanta-remote-"));
  const hq = await startDevelopmentHq(folder);
  const ports = await hq.local().ports();
  const relay = await startRelay({ port: 0, credential: "pass", portOf: () => ports?.port });
  onTestFinished(async () => {
    await relay.close();
    hq.close();
    await rm(folder, { recursive: true });
  });
  const address = `127.0.0.1:${new URL(relay.url).port}`;
  const right = {
    managementBaseUrl: `http://${address}`,
    managementToken: SECRETS.management,
    chatToken: SECRETS.chat,
    relayCredential: "pass",
  };
  const deps = { now: () => "now", check: checkRemoteHq, switchTo: vi.fn() };

  const message = "Could not reach that HQ. Check the URL and tokens, then try again.";
  for (const wrong of [
    { managementToken: "wrong" },
    { chatToken: "wrong" },
    { relayCredential: "wrong" },
    { chatBaseUrl: `ws://${address}/elsewhere` },
  ]) {
    const details = { ...right, ...wrong };
    expect(await testGatewayRelayConnection(details, deps)).toEqual({ ok: false, message });
    await expect(saveGatewayRelayConnection(details, deps)).rejects.toThrow(message);
  }
  expect(await testGatewayRelayConnection(right, deps)).toMatchObject({ ok: true });
  expect(deps.switchTo).not.toHaveBeenCalled();

  await saveGatewayRelayConnection(right, deps);
  expect(deps.switchTo.mock.lastCall?.[0].profile).toMatchObject({
    gatewayId: expect.any(String),
    capabilities: expect.arrayContaining(["chat-archive-v1"]),
  });
});

function withOldHq() {
  const settings = memorySettings({
    gatewayConnection: { mode: "relay", managementBaseUrl: "https://old.example" },
  });
  let secrets: RemoteGatewaySecrets = { managementToken: "old-management", chatToken: "old-chat" };
  const keychain = {
    getRemoteGatewaySecrets: async () => secrets,
    setRemoteGatewaySecrets: vi.fn(async (next: RemoteGatewaySecrets) => {
      secrets = next;
    }),
  };
  const remoteSecrets = vi.fn(keychain.getRemoteGatewaySecrets);
  const activeHq = createActiveHq({ local: {} as LocalHq, settings, remoteSecrets });
  const next = normalizeGatewayRelayInput(input, "now");
  return {
    settings,
    keychain,
    remoteSecrets,
    store: () => activeHq.change(() => storeRemoteHq(next, { keychain, settings })),
    async pair() {
      const endpoint = await activeHq.remoteEndpoint();
      return `${endpoint?.managementToken} to ${endpoint?.managementBaseUrl}`;
    },
  };
}

test("a read that a switch overtakes, or that begins within it, gets the new HQ as a whole", async () => {
  const { settings, keychain, remoteSecrets, store, pair } = withOldHq();
  const { set } = settings;
  let within: Promise<string> | undefined;
  vi.spyOn(settings, "set").mockImplementation(async (patch) => {
    within = pair();
    await new Promise(setImmediate);
    await set(patch);
  });
  remoteSecrets.mockImplementationOnce(() => store().then(keychain.getRemoteGatewaySecrets));

  expect(await pair()).toBe("new-management to https://new.example");
  expect(await within).toBe("new-management to https://new.example");
});

test("a failed switch leaves the old address with its own tokens, or leaves no address", async () => {
  const { settings, keychain, store, pair } = withOldHq();
  const { set } = settings;
  vi.spyOn(settings, "set").mockRejectedValueOnce(new Error("disk full"));
  await expect(store()).rejects.toThrow("disk full");
  expect(await pair()).toBe("old-management to https://old.example");

  vi.mocked(settings.set).mockImplementationOnce(set).mockRejectedValueOnce(new Error("no room"));
  await expect(store()).rejects.toThrow("no room");
  expect(await pair()).toBe("old-management to https://old.example");

  keychain.setRemoteGatewaySecrets.mockRejectedValue(new Error("locked"));
  await expect(store()).rejects.toThrow("locked");
  await expect(pair()).rejects.toThrow("missing its management URL");
});

test("an application that ends while the keychain is written has no address for the new tokens", async () => {
  const { settings, keychain, store } = withOldHq();
  keychain.setRemoteGatewaySecrets.mockReturnValue(new Promise(() => {}));
  void store();
  await vi.waitFor(() => expect(keychain.setRemoteGatewaySecrets).toHaveBeenCalled());
  expect((await settings.get()).gatewayConnection).toEqual({ mode: "relay" });
});
