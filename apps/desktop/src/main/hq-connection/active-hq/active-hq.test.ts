import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { GatewayConnectionProfile } from "../../../shared/hq.ts";
import { GatewayManagementClient } from "../management/gateway-management-client.ts";
import { type AnsweringServer, startAnsweringServer } from "../testing/answering-server.ts";
import { memorySettings } from "../testing/development-hq.ts";
import { type ActiveHq, createActiveHq, type LocalHq } from "./active-hq.ts";
import type { RemoteGatewaySecrets } from "./endpoint.ts";

const secrets = { managementToken: "m", chatToken: "c +", relayCredential: "r" };

let server: AnsweringServer;
let healthy: boolean;

beforeEach(async () => {
  healthy = true;
  server = await startAnsweringServer(({ line }) => {
    if (line.endsWith("/health")) return { body: { contractVersion: 1 } };
    const body = line.endsWith("/identity") ? { gatewayId: "hq", publicKey: "key" } : [];
    return { status: healthy ? 200 : 401, body };
  });
});

afterEach(() => server.close());

function activeHq(
  gatewayConnection?: GatewayConnectionProfile,
  remoteSecrets?: RemoteGatewaySecrets | Error,
  local: Partial<LocalHq> = {},
  readSecrets = async () => {
    if (remoteSecrets instanceof Error) throw remoteSecrets;
    return remoteSecrets;
  },
): ActiveHq {
  const client = async () => new GatewayManagementClient(server.url, "local");
  return createActiveHq({
    settings: memorySettings(gatewayConnection && { gatewayConnection }),
    remoteSecrets: readSecrets,
    local: {
      ports: async () => ({ managementPort: server.port, channelPort: 2 }),
      managementToken: async () => "local",
      chatToken: async () => "chat",
      client,
      ...local,
    },
  });
}

describe("the local HQ", () => {
  it("is reached over the loopback address with what both sides can do", async () => {
    const capabilities = ["images-10-v1", "from-the-future", "chat-archive-v1"];
    const hq = activeHq({ mode: "local", capabilities });
    expect(await hq.endpoint()).toEqual({
      mode: "local",
      managementBaseUrl: server.url,
      chatBaseUrl: "ws://127.0.0.1:2",
      managementToken: "local",
      chatToken: "chat",
      headers: { "X-Orvanta-Capabilities": "chat-archive-v1,images-10-v1" },
      capabilities: ["chat-archive-v1", "images-10-v1"],
      assertHqThere: expect.any(Function),
    });
    await (await hq.client()).listAgents();
    await (await hq.client()).skills("ada");
    for (const { headers } of server.requests) {
      expect(headers).toMatchObject({
        authorization: "Bearer local",
        "x-orvanta-capabilities": "chat-archive-v1,images-10-v1",
      });
    }
  });

  it("is missing before its first start and without its keys", async () => {
    expect(await activeHq(undefined, undefined, { ports: async () => null }).endpoint()).toBeNull();
    const keyless = activeHq(undefined, undefined, { managementToken: async () => null });
    expect(await keyless.endpoint()).toBeNull();
  });
});

describe("a remote HQ", () => {
  it.each([
    [undefined, "wss://hq.example:8443"],
    ["wss://chat.example/x//", "wss://chat.example/x"],
  ])("is reached through its relay: chat base %s", async (chatBaseUrl, expected) => {
    const managementBaseUrl = "https://hq.example:8443/manage/";
    const endpoint = await activeHq(
      { mode: "relay", managementBaseUrl, chatBaseUrl },
      secrets,
    ).endpoint();
    expect(endpoint).toMatchObject({
      mode: "remote",
      managementBaseUrl: "https://hq.example:8443/manage",
      chatBaseUrl: expected,
      headers: { "x-zelk-relay-credential": "r" },
    });
  });

  it("never falls back to the local one", async () => {
    const unnamed = activeHq({ mode: "relay" }, secrets);
    await expect(unnamed.endpoint()).rejects.toThrow("missing its management URL");
    const locked = activeHq({ mode: "relay", managementBaseUrl: server.url });
    await expect(locked.client()).rejects.toThrow("Remote HQ credentials are missing");
    expect(await locked.connectionStatus()).toMatchObject({
      hasRemoteSecrets: false,
      health: "unhealthy",
      issue: { kind: "repair_required" },
    });
  });

  it("whose keys were refused is asked for again only by the pages", async () => {
    const refusal = new Error("Couldn't access platform storage: unlock prompt was dismissed");
    const remoteSecrets = vi.fn(async () => secrets).mockRejectedValueOnce(refusal);
    const profile: GatewayConnectionProfile = { mode: "relay", managementBaseUrl: server.url };
    const hq = activeHq(profile, undefined, {}, remoteSecrets);
    for (let poll = 0; poll < 3; poll += 1) await expect(hq.endpoint()).rejects.toBe(refusal);
    expect(remoteSecrets).toHaveBeenCalledOnce();
    expect(await hq.connectionStatus()).toMatchObject({ health: "healthy" });
    expect(await hq.endpoint()).toMatchObject({ managementToken: "m" });
  });
});

it("tells how the connection is without starting an HQ", async () => {
  const client = () => Promise.reject(new Error("started"));
  const hq = activeHq(undefined, new Error("The keychain is locked."), { client });
  expect(await hq.connectionStatus()).toEqual({
    profile: { mode: "local" },
    hasRemoteSecrets: false,
    health: "healthy",
  });
  healthy = false;
  expect(await hq.connectionStatus()).toMatchObject({ issue: { kind: "repair_required" } });
  const stopped = activeHq(undefined, undefined, { client, ports: async () => null });
  expect(await stopped.connectionStatus()).toMatchObject({ health: "unknown" });
});
