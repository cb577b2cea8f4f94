import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startRelay } from "../../../../../tools/cloud/src/relay/relay.ts";
import type { GatewayRelayInput } from "../../shared/hq.ts";
import { SECRETS, startDevelopmentHq } from "../hq-connection/testing/development-hq.ts";
import type { HqChoice } from "./hq-choice.ts";
import { saveGatewayRelayConnection, testGatewayRelayConnection } from "./relay-connection.ts";
import { normalizeGatewayRelayInput } from "./relay-input.ts";
import { checkRemoteHq } from "./remote-check.ts";
import type { RemoteHqs } from "./remote-hqs.ts";

const input: GatewayRelayInput = {
  managementBaseUrl: "https://new.example",
  managementToken: "new-management",
  chatToken: "new-chat",
};

test("typed details are trimmed, and the chat's address follows from the other", () => {
  const typed = { managementBaseUrl: " https://hq.example:8443/base// ", chatToken: " c " };
  const blank = { name: " ", chatBaseUrl: " ", relayCredential: " " };
  expect(normalizeGatewayRelayInput({ ...input, ...typed, ...blank })).toStrictEqual({
    profile: {
      mode: "relay",
      managementBaseUrl: "https://hq.example:8443/base",
      chatBaseUrl: "wss://hq.example:8443",
      updatedAt: expect.any(String),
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
  expect(() => normalizeGatewayRelayInput({ ...input, ...change })).toThrow(message);
});

test("an HQ behind a relay passes only with both addresses, both tokens and the credential", async () => {
  const folder = await mkdtemp(join(tmpdir(), "orvanta-remote-"));
  const hq = await startDevelopmentHq(folder);
  const ports = await hq.local().ports();
  const relay = await startRelay({
    port: 0,
    credential: "pass",
    portOf: () => ports?.managementPort,
  });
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
  const chosen = vi.fn();
  const choose: HqChoice["choose"] = async (getReady) => chosen(await getReady());
  const keep: RemoteHqs["keep"] = async ({ profile }) => ({ ...profile, keysId: "kept" });
  const deps = { check: checkRemoteHq, choose, keep };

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
  expect(chosen).not.toHaveBeenCalled();

  await saveGatewayRelayConnection(right, deps);
  expect(chosen.mock.lastCall?.[0]).toMatchObject({
    keysId: "kept",
    capabilities: expect.arrayContaining(["chat-archive-v1"]),
  });
});
