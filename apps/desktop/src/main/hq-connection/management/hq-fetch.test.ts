import { once } from "node:events";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, test, vi } from "vitest";
import { HqAnswerLostError, HqUnreachableError, isTransportFailure } from "../../lib/failures.ts";
import { type Answer, startAnsweringServer } from "../testing/answering-server.ts";
import { elapse, pendingWaits, resetClock } from "../testing/manual-clock.ts";
import { patience } from "../testing/patience.ts";
import { readConnectedAccounts } from "./connected-accounts.ts";
import { GatewayManagementClient } from "./gateway-management-client.ts";

vi.mock("../../lib/timers.ts", () => import("../testing/manual-clock.ts"));

const headers = { "x-relay": "credential" };

test.each<[string, (url: string) => Promise<unknown>]>([
  ["the health read", (url) => new GatewayManagementClient(url, "key", { headers }).health()],
  ["a read", (url) => new GatewayManagementClient(url, "key", { headers }).listAgents()],
  [
    "the accounts",
    (url) => readConnectedAccounts(new GatewayManagementClient(url, "key", { headers })),
  ],
])("%s takes a redirect and a web page for an HQ out of reach", async (_, call) => {
  const elsewhere = await startAnsweringServer(() => ({}));
  let answer: Answer = { status: 307, location: elsewhere.url };
  const hq = await startAnsweringServer(() => answer);
  onTestFinished(hq.close);
  onTestFinished(elsewhere.close);

  await expect(call(hq.url)).rejects.toSatisfy(isTransportFailure);
  expect(elsewhere.requests).toEqual([]);
  answer = { type: "text/html", body: "<h1>Sign in to this network</h1>" };
  await expect(call(hq.url)).rejects.toSatisfy(isTransportFailure);
});

test.each([
  ["ERR_TLS_CERT_ALTNAME_INVALID", "want you to sign in first"],
  ["DEPTH_ZERO_SELF_SIGNED_CERT", "want you to sign in first"],
  ["UNABLE_TO_VERIFY_LEAF_SIGNATURE", "want you to sign in first"],
  ["CERT_HAS_EXPIRED", "Check that HQ runs"],
])("a change that meets the certificate error %s was never heard: %s", async (code, sentence) => {
  const cause = Object.assign(new Error("a certificate"), { code });
  vi.spyOn(globalThis, "fetch").mockRejectedValueOnce(new TypeError("fetch failed", { cause }));
  const change = new GatewayManagementClient("https://hq.example", "key").disableAgent("ada");
  await expect(change).rejects.toMatchObject({
    kind: "hqUnreachable",
    message: expect.stringContaining(sentence),
  });
});

test("an answer without end is given up, and fills no memory", async () => {
  const piece = Buffer.alloc(2 ** 20, " ");
  const endless = createServer(async (_request, response) => {
    const closed = once(response, "close");
    while (!response.destroyed) {
      if (!response.write(piece)) await Promise.race([once(response, "drain"), closed]);
    }
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void endless.close());
  await once(endless, "listening");
  const { port } = endless.address() as AddressInfo;
  const hq = new GatewayManagementClient(`http://127.0.0.1:${port}`, "key");
  await expect(hq.listCredentials()).rejects.toBeInstanceOf(HqAnswerLostError);
});

test("the page of a tunnel, another one each time, is always the same failure", async () => {
  const page = { status: 502, type: "text/html", body: "<p>Ray 7d1f</p>" };
  const tunnel = await startAnsweringServer(() => page);
  onTestFinished(tunnel.close);
  const asked = new GatewayManagementClient(tunnel.url, "key").listAgents();
  await expect(asked).rejects.toThrow(/^HQ GET \/agents failed: 502 \(a web page\)$/);
});

test.each<[string, (url: string) => Promise<unknown>]>([
  ["routines", (url) => new GatewayManagementClient(url, "key").listRoutines("ada")],
  ["phone codes", (url) => new GatewayManagementClient(url, "key").createPhoneOffer()],
  [
    "accounts",
    (url) => readConnectedAccounts(new GatewayManagementClient(url, "key", { headers })),
  ],
  ["memories of that name", (url) => new GatewayManagementClient(url, "key").memory("ada", "tea")],
])("a relay whose HQ is away doesn't say that there are no %s", async (_, call) => {
  const page: Answer = { status: 404, type: "text/html", body: "<h1>No such tunnel</h1>" };
  const relay = await startAnsweringServer(() => page);
  onTestFinished(relay.close);
  await expect(call(relay.url)).rejects.toThrow();
});

describe("a read that stays without an answer", () => {
  let hq: Server;
  let asked: ServerResponse[];
  let read: Promise<unknown>;

  beforeEach(async () => {
    asked = [];
    hq = createServer((_request, response) => void asked.push(response)).listen(0, "127.0.0.1");
    await once(hq, "listening");
    const { port } = hq.address() as AddressInfo;
    read = new GatewayManagementClient(`http://127.0.0.1:${port}`, "key").listCredentials();
    await vi.waitFor(() => expect(asked).toHaveLength(1), patience);
  });

  afterEach(() => {
    hq.close();
    hq.closeAllConnections();
    resetClock();
  });

  it("ends soon after the HQ couldn't be reached anew", async () => {
    hq.close();
    const failed = expect(read).rejects.toBeInstanceOf(HqUnreachableError);
    await elapse(20_000, 4000);
    await elapse(20_000, 4000);
    await failed;
  });

  it("takes an answer that comes after a short gap in the network", async () => {
    hq.close();
    await elapse(20_000, 4000);
    await vi.waitFor(() => expect(pendingWaits()).toEqual([20_000, 4000]), patience);
    asked[0]?.end('["a"]');
    expect(await read).toEqual(["a"]);
  });

  it("ends when its line dies in the middle of the answer", async () => {
    asked[0]?.write("[1,");
    const failed = expect(read).rejects.toBeInstanceOf(HqAnswerLostError);
    await elapse(20_000);
    await failed;
  });

  it("leaves none of two answers unread, which would keep its connection", async () => {
    await elapse(20_000, 4000);
    await vi.waitFor(() => expect(asked).toHaveLength(2), patience);
    const lines = asked.map(({ socket }) => socket);
    const long = ["a".repeat(10_000_000)];
    for (const response of asked) response.end(JSON.stringify(long));
    expect(await read).toEqual(long);
    await vi.waitFor(() => expect(lines.some((line) => line?.destroyed)).toBe(true));
  });
});
