import { describe, expect, test, vi } from "vitest";
import { createControlPlaneClient } from "./control-plane-client.ts";

interface Sent {
  readonly method: string;
  readonly url: string;
  readonly authorization: string | null;
  readonly body: unknown;
}

/** A client whose requests are answered by "METHOD path", else with `{}`. */
function clientWith(answers: Record<string, [status: number, body: unknown]> = {}, token = "T") {
  const sent: Sent[] = [];
  const transport: typeof fetch = async (input, init = {}) => {
    const { method = "GET", headers, body } = init;
    const url = String(input);
    sent.push({
      method,
      url,
      authorization: new Headers(headers).get("authorization"),
      body: typeof body === "string" ? JSON.parse(body) : undefined,
    });
    const [status, answer] = answers[`${method} ${new URL(url).pathname}`] ?? [200, {}];
    return new Response(typeof answer === "string" ? answer : JSON.stringify(answer), { status });
  };
  const client = createControlPlaneClient(
    "https://cp.test//",
    async () => token || null,
    transport,
  );
  return { client, sent };
}

test("sends the bearer and the body, and nothing in their place when there is none", async () => {
  const { client, sent } = clientWith();
  await client.setWebChatToken("hq/1", "chat");
  expect(sent).toEqual([
    {
      method: "PUT",
      url: "https://cp.test/v1/gateways/hq%2F1/web-chat-token",
      authorization: "Bearer T",
      body: { chatToken: "chat" },
    },
  ]);

  const signedOut = clientWith({ "GET /v1/signers": [401, '{"error":"unauthorized"}'] }, "");
  await expect(signedOut.client.listSigners()).rejects.toMatchObject({
    message: 'control plane GET /v1/signers failed: HTTP 401 {"error":"unauthorized"}',
    status: 401,
    reason: "unauthorized",
  });
  expect(signedOut.sent).toMatchObject([{ authorization: null, body: undefined }]);
});

test("a refused chat token stands in no failure", async () => {
  const refusal = { error: "invalid", given: "chat-token" };
  const { client } = clientWith({ "PUT /v1/gateways/hq/web-chat-token": [400, refusal] });
  await expect(client.setWebChatToken("hq", "chat-token")).rejects.toThrow(
    /HTTP 400 {"error":"invalid","given":"…"}$/,
  );
});

test("a failure without a body ends with its status, and an unreadable success is a failure", async () => {
  const path = "DELETE /v1/gateways/hq";
  await expect(clientWith({ [path]: [500, ""] }).client.deleteGateway("hq")).rejects.toThrow(
    /^control plane DELETE \/v1\/gateways\/hq failed: HTTP 500$/,
  );
  await expect(clientWith({ [path]: [200, "<html>"] }).client.deleteGateway("hq")).rejects.toThrow(
    "We could not reach orvanta. Check your connection, then try again.",
  );
});

test("what is gone from the account counts as removed", async () => {
  const gone: [number, object] = [404, { error: "not_found" }];
  const { client } = clientWith({
    "DELETE /v1/gateways/hq": gone,
    "DELETE /v1/gateways/hq/pairings/phone": gone,
  });
  await Promise.all([client.deleteGateway("hq"), client.revokePairing("hq", "phone")]);
});

test("a web page in the account's place says nothing about what the account holds", async () => {
  const headers = { "content-type": "text/html; charset=utf-8" };
  const transport = async () => new Response("<h1>Hotel</h1>", { status: 404, headers });
  const client = createControlPlaneClient("https://cp.test", async () => "T", transport);
  for (const call of [client.deleteGateway("hq"), client.claimPairingCredential("hq", "p")]) {
    await expect(call).rejects.toThrow("We could not reach orvanta.");
  }
});

test("a call that was cancelled before it began doesn't ask for the bearer", async () => {
  const getToken = vi.fn(async () => "T");
  const client = createControlPlaneClient("https://cp.test", getToken);
  await expect(client.getFlags(AbortSignal.abort(new Error("gone")))).rejects.toThrow("gone");
  expect(getToken).not.toHaveBeenCalled();
});

describe("a new HQ", () => {
  const pending = {
    status: "pending",
    approvalId: "a1",
    approvalExpiresAt: 5,
    fingerprint: "0123456789abcdef",
  };
  const registered = { gatewayId: "hq", dialToken: "d", subdomain: "" };
  const create = (answer: object) =>
    clientWith({ "POST /v1/gateways": [200, answer] }).client.createGateway({
      gatewayId: "hq",
      publicKey: "key",
    });

  test("waits for approval or is registered", async () => {
    expect(await create(pending)).toEqual(pending);
    expect(await create(registered)).toEqual({
      ...registered,
      status: "registered",
      displayName: null,
    });
  });

  test("waits as long as the approval lives, whatever this computer's clock says", async () => {
    const theirs = Math.floor(Date.now() / 1000) * 1000 - 3_600_000;
    const answer = { ...pending, approvalExpiresAt: theirs + 300_000 };
    const headers = { date: new Date(theirs).toUTCString() };
    const transport = async () => Response.json(answer, { headers });
    const client = createControlPlaneClient("https://cp.test", async () => "T", transport);
    const given = await client.createGateway({ gatewayId: "hq", publicKey: "key" });
    const timeLeft = "approvalExpiresAt" in given ? given.approvalExpiresAt - Date.now() : 0;
    expect(timeLeft / 60_000).toBeCloseTo(5, 1);
  });

  test.each([
    [{ ...pending, fingerprint: "0123456789ABCDEF" }, "incomplete pending approval"],
    [{ ...pending, approvalId: "" }, "incomplete pending approval"],
    [{ ...registered, dialToken: undefined }, "incomplete response"],
  ])("an incomplete answer is refused: %o", async (answer, message) => {
    await expect(create(answer)).rejects.toThrow(
      `control plane: createGateway returned an ${message}`,
    );
  });
});

describe("the account's HQs", () => {
  const list = (gateways: unknown, pairings: [number, unknown] = [200, { pairings: [] }]) =>
    clientWith({
      "GET /v1/gateways": [200, { gateways }],
      "GET /v1/gateways/a/pairings": pairings,
    }).client.listGateways();

  test("carry their devices, and defaults for what is missing", async () => {
    const pairings = [
      { id: "p1", deviceLabel: "Phone", clientKind: "mobile", status: "active", createdAt: 0 },
      { id: "p2", deviceLabel: "Tablet" },
    ];
    expect(await list([{ gatewayId: "a", subdomain: "a.relay" }], [200, { pairings }])).toEqual([
      {
        gatewayId: "a",
        subdomain: "a.relay",
        displayName: null,
        hqVersion: null,
        status: "active",
        createdAt: 0,
        devices: [
          {
            id: "p1",
            label: "Phone",
            clientKind: "mobile",
            status: "active",
            createdAt: "1970-01-01T00:00:00.000Z",
          },
          { id: "p2", label: "Tablet" },
        ],
      },
    ]);
  });

  test("are never given in part", async () => {
    await expect(list([{ gatewayId: "a" }], [500, ""])).rejects.toThrow("HTTP 500");
    await expect(list(undefined)).rejects.toThrow("the answer has no list of gateways");
  });
});

describe("pairing a device", () => {
  const path = "POST /v1/gateways/hq/pairings";

  test("needs a control plane that names pairings", async () => {
    const old = clientWith({ "GET /health": [200, { capabilities: [] }] });
    await expect(old.client.createPairing("hq", "Phone")).rejects.toThrow(
      "control plane lacks pairing-id support; upgrade it before pairing a device",
    );
    expect(old.sent).toHaveLength(1);
  });

  test.each([
    [
      { credential: "c", pairingId: "p" },
      { kind: "ready", credential: "c", pairingId: "p" },
    ],
    [
      { status: "pending", pairingId: "p", approvalId: "a", approvalExpiresAt: 5 },
      { kind: "pending", pairingId: "p", approvalId: "a", approvalExpiresAt: 5 },
    ],
  ])("%o", async (answer, expected) => {
    const { client } = clientWith({
      "GET /health": [200, { capabilities: ["pairing-id-v1"] }],
      [`${path}/pairing-id-v1`]: [200, answer],
    });
    expect(await client.createPairing("hq", "Phone")).toEqual(expected);
  });

  test.each([
    [409, { kind: "pending" }],
    [410, { kind: "gone" }],
    [404, { kind: "not-found" }],
    [200, { kind: "ready", credential: "c" }],
  ])("a claim answered %i", async (status, expected) => {
    const { client } = clientWith({ [`${path}/p/credential`]: [status, { credential: "c" }] });
    expect(await client.claimPairingCredential("hq", "p")).toEqual(expected);
  });
});
