import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { isTransportFailure } from "../../lib/failures.ts";
import {
  type Answer,
  type AnsweringServer,
  startAnsweringServer,
} from "../testing/answering-server.ts";
import { GatewayManagementClient } from "./gateway-management-client.ts";

let answer: Answer | undefined;
let server: AnsweringServer;
let client: GatewayManagementClient;

beforeEach(async () => {
  answer = {};
  server = await startAnsweringServer(() => answer);
  client = new GatewayManagementClient(server.url, "bearer", {
    headers: { "x-relay": "credential" },
  });
});

afterEach(() => server.close());

describe("requests", () => {
  it("carry the bearer and the extra headers, the health read only the latter", async () => {
    await client.withHeaders({ "x-more": "1" }).proveBearer();
    await client.health();
    expect(server.requests[0]?.headers).toMatchObject({
      authorization: "Bearer bearer",
      "content-type": "application/json",
      "x-relay": "credential",
      "x-more": "1",
    });
    expect(server.requests[1]?.headers).toMatchObject({ "x-relay": "credential" });
    expect(server.requests[1]?.headers).not.toHaveProperty("authorization");
    expect(server.requests[1]?.headers).not.toHaveProperty("content-type");
  });

  it.each<[string, (hq: GatewayManagementClient) => Promise<unknown>, unknown?]>([
    ["GET /agents/a%2Fb%20c", (hq) => hq.getAgent("a/b c")],
    ["GET /conversations?limit=0", (hq) => hq.listConversations({ agentId: "", limit: 0 })],
    [
      "POST /conversations",
      (hq) => hq.createConversation("a", "r", { title: "t" }),
      { agentId: "a", requestId: "r", title: "t" },
    ],
    ["GET /conversations/c/messages", (hq) => hq.getConversationMessages("c")],
    [
      "PUT /credentials/provider/openai/default",
      (hq) => hq.setCredential("openai-api-key:default", "v"),
      { value: "v" },
    ],
    [
      "POST /credentials",
      (hq) => hq.setCredential("openai-api-key:", "v"),
      { key: "openai-api-key:", value: "v" },
    ],
    ["DELETE /credentials/channel%3Aada%3Atoken", (hq) => hq.removeCredential("channel:ada:token")],
    [
      "PATCH /conversations/c",
      (hq) => hq.patchConversation("c", 12, { title: "t" }),
      { title: "t" },
    ],
  ])("go to %s", async (line, call, body) => {
    await call(client).catch(() => "an answer that says nothing");
    expect(server.requests).toEqual([expect.objectContaining({ line, body })]);
  });

  it("name the revision that a change is based on", async () => {
    await client.deleteConversation("c", 12);
    expect(server.requests[0]?.headers["if-match"]).toBe(`"12"`);
  });

  it.each(["", ".", ".."])("refuse %j as a name, which would reach another resource", (name) => {
    expect(() => client.removeAgent(name)).toThrow("can't be used as a name");
    expect(server.requests).toEqual([]);
  });

  it("never repeat a bearer that can't be sent", async () => {
    for (const hq of [
      new GatewayManagementClient(server.url, "secret\nbearer"),
      new GatewayManagementClient(server.url, "bearer", {
        headers: { "x-relay": "secret\ncredential" },
      }),
    ]) {
      await expect(hq.getAgent("a")).rejects.toThrow(/^A token has a character/);
    }
  });

  it("end as a transport failure when the HQ is frozen or gone", async () => {
    answer = undefined;
    await expect(client.health()).rejects.toSatisfy(isTransportFailure);
    server.close();
    await expect(client.listAgents()).rejects.toSatisfy(isTransportFailure);
  });

  it.each<[string, Answer | undefined]>([
    ["breaks at", { isLost: true }],
    ["swallows", undefined],
  ])("go out again when a connection %s a read, as after a change of network", async (_, lost) => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    const answers = [lost, { body: ["openai"] }];
    const hq = await startAnsweringServer(() => answers.shift());
    onTestFinished(hq.close);
    const read = new GatewayManagementClient(hq.url, "bearer").listCredentials();
    await vi.waitFor(() => expect(hq.requests).not.toEqual([]));
    await vi.advanceTimersByTimeAsync(4000);
    expect(await read).toEqual(["openai"]);
  });

  it("don't leave a chat unread for minutes when the network has changed under its reading", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    answer = undefined;
    const read = expect(client.getConversationBootstrap("c")).rejects.toSatisfy(isTransportFailure);
    await vi.waitFor(() => expect(server.requests).toHaveLength(1));
    await vi.advanceTimersByTimeAsync(20_000);
    await read;
  });
});

describe("answers that aren't a success", () => {
  const record = { code: "rate_limited", error: "Slow down.", retryable: true };

  it.each<[string, Answer, string, unknown]>([
    ["a typed record", { status: 429, body: record }, JSON.stringify(record), record],
    [
      "another content type",
      { body: record, type: "text/plain" },
      JSON.stringify(record),
      undefined,
    ],
    ["a blank sentence", { body: { ...record, error: " " } }, "", undefined],
    ["an unknown code", { body: { ...record, code: "tired" } }, "", undefined],
    ["a fifth key", { body: { ...record, details: {}, at: 1 } }, "", undefined],
    ["details that are no record", { body: { ...record, details: [] } }, "", undefined],
    ["no body", { status: 503, body: "" }, "", undefined],
  ])("keep the HQ's words: %s", async (_case, given, body, apiError) => {
    const status = given.status ?? 400;
    answer = { ...given, status };
    const failure = await client.getAgent("a").catch((error) => error);
    expect(failure).toMatchObject({ name: "GatewayHttpError", status });
    expect(failure.apiError).toEqual(apiError);
    expect(failure.message.startsWith(`HQ GET /agents/… failed: ${status} ${body}`.trimEnd())).toBe(
      true,
    );
    expect(failure.message).toBe(failure.message.trimEnd());
  });

  it.each<[string, (hq: GatewayManagementClient) => Promise<unknown>]>([
    ["a key", (hq) => hq.setCredential("openai-api-key:default", "secret-1")],
    ["a channel's token", (hq) => hq.setCredential("channel:ada:token", "secret-1")],
    [
      "the tokens of a sign-in",
      (hq) =>
        hq.setProviderOAuthCredential({
          provider: "openai",
          name: "default",
          access: "secret-1",
          refresh: "secret-2",
          expires: 0,
        }),
    ],
  ])("never repeat what they refuse: %s", async (_case, call) => {
    server.close();
    server = await startAnsweringServer(({ body }) => ({
      status: 400,
      body: { code: "validation_failed", error: JSON.stringify(body), retryable: false },
    }));
    const refused = call(new GatewayManagementClient(server.url, "bearer"));
    const failure: unknown = await refused.catch((error) => error);
    expect(failure).toMatchObject({ apiError: { error: expect.stringContaining("…") } });
    expect(`${failure} ${JSON.stringify(failure)}`).not.toContain("secret-");
  });

  it.each<[string, number, (hq: GatewayManagementClient) => Promise<unknown>, unknown]>([
    ["needs-you list", 404, (hq) => hq.listNeedsYou(), null],
    ["phone offer", 503, (hq) => hq.createPhoneOffer(), null],
    ["phone offer", 404, (hq) => hq.createPhoneOffer(), null],
    ["approval", 404, (hq) => hq.decidePhoneApproval("a", "allow"), "expired"],
    ["approval", 409, (hq) => hq.decidePhoneApproval("a", "deny"), "stopped"],
  ])("may be an answer: %s %i", async (_case, status, call, value) => {
    answer = { status };
    await expect(call(client)).resolves.toBe(value);
  });

  it.each<[string, number, (hq: GatewayManagementClient) => Promise<unknown>]>([
    ["a command on a route that may be missing", 404, (hq) => hq.threadAction("t", "pause")],
    ["too many phone codes", 429, (hq) => hq.createPhoneOffer()],
    ["a failed approval", 500, (hq) => hq.decidePhoneApproval("a", "allow")],
  ])("stay failures: %s", async (_case, status, call) => {
    answer = { status };
    await expect(call(client)).rejects.toMatchObject({ name: "GatewayHttpError", status });
  });

  it("tell why a goal command was refused", async () => {
    const command = {
      agentId: "a",
      requestId: "r",
      goalId: null,
      expectedControlRevision: null,
      operation: { type: "pause" },
    } as const;
    answer = { status: 409, body: { code: "goal_paused", error: "It rests." }, type: "text/plain" };
    expect(await client.goalCommand("c", command)).toEqual({
      ok: false,
      status: 409,
      error: { reason: "goal_paused", message: "It rests.", retryable: false, snapshot: null },
      message: "It rests.",
    });
    answer = { status: 500, body: "oops" };
    await expect(client.goalCommand("c", command)).rejects.toThrow("failed: 500 oops");
  });
});
