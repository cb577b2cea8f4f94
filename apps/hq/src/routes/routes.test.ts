import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { apiError } from "@orvanta/desktop/shared/hq-error.ts";
import { readAs } from "@orvanta/desktop/shared/reader.ts";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { GatewayManagementClient } from "../../../desktop/src/main/hq-connection/management/gateway-management-client.ts";
import { messageTo, startTestHq, type TestHq } from "../testing/test-hq.ts";

let hq: TestHq;
beforeAll(async () => {
  hq = await startTestHq();
});
afterAll(() => hq.remove());

test("only the health is open to everyone", async () => {
  expect((await fetch(`${hq.baseUrl}//`)).status).toBe(401);
  const stranger = new GatewayManagementClient(hq.baseUrl, "wrong");
  expect(await stranger.health()).toMatchObject({ status: "healthy", contractVersion: 1 });
  await expect(stranger.listAgents()).rejects.toMatchObject({
    status: 401,
    apiError: { code: "unauthorized" },
  });
});

test.each([
  ["GET", "/agents/nobody/skills", 404],
  ["GET", "/threads/1", 404],
  ["GET", `/conversations/${randomUUID()}`, 404],
  ["POST", "/agents", 400],
  ["POST", "/conversations", 400],
  ["DELETE", `/conversations/${randomUUID()}`, 400],
  ["POST", `/subagents/${randomUUID()}/stop`, 404],
])("%s %s is refused with a record that the application reads", async (method, path, status) => {
  const answer = await hq.request(method, path);
  expect(answer.status).toBe(status);
  expect(readAs("refusal", answer.body, apiError)).toBe(answer.body);
});

describe("agents", () => {
  test("a fresh HQ has one, with a folder to work in", async () => {
    const [robin] = await hq.client.listAgents();
    expect(robin).toMatchObject({ name: "Robin", status: "active" });
    expect(existsSync(robin?.config?.workspace ?? "")).toBe(true);
  });

  test("a change keeps the rest, and a new name reaches the conversations", async () => {
    const { id } = await hq.client.createAgent({
      name: "Ada",
      model: "google/gemini-2.5-pro",
      systemPrompt: "Be brief.",
      tools: ["read"],
    });
    const conversation = await hq.client.createConversation(id, randomUUID());
    const workspace = join(hq.dataDir, "My project ");
    const changed = await hq.client.updateAgent(id, {
      name: "Eda",
      model: "openai/gpt-4o-mini",
      workspace,
    });
    const config = { tools: ["read"], workspace };
    expect(changed).toMatchObject({ name: "Eda", effortLevels: [], config });
    expect((await hq.client.getConversation(conversation.id)).agentName).toBe("Eda");
    await expect(hq.client.updateAgent(id, { name: "robin" })).rejects.toThrow(/already exists/);

    await hq.client.removeAgent(id);
    expect(await hq.client.getConversation(conversation.id)).toMatchObject({
      status: "archived",
      archivedAt: null,
    });
    const chat = await hq.follow(conversation);
    chat.send(messageTo(conversation, "Are you there?"));
    expect((await chat.frame("command_rejected")).code).toBe("validation_failed");
  });
});

describe("conversations", () => {
  test.each([
    [
      "Please **compare** the three offers, and then tell me.",
      "Please compare the three offers, and then tell me",
    ],
    ["# *Notes*\n\n* Is C# on call 24/7? 2**8", "*Notes* Is C# on call 24/7? 2**8"],
    ["東京の天気".repeat(200), `${"東京の天気".repeat(10).slice(0, 49)}…`],
  ])("are named after what was asked, or its beginning", async (text, title) => {
    const [agent] = await hq.client.listAgents();
    expect(await hq.client.conversationTitle(agent?.id ?? "", text)).toEqual({ title });
  });

  test("a repeated request gives the same untouched conversation", async () => {
    const [agent] = await hq.client.listAgents();
    const create = () => hq.client.createConversation(agent?.id ?? "", "request-1");
    const first = await create();
    expect(first).toMatchObject({
      title: "New Conversation",
      status: "idle",
      lastSeq: 0,
      lastMessagePreview: null,
      pendingCount: 0,
    });
    expect(await create()).toEqual(first);
  });

  test("a change with a stale revision gets the current summary back", async () => {
    const { id, revision } = await hq.newConversation();
    const current = await hq.client.patchConversation(id, revision, { title: "Trains" });
    expect(current.revision).toBeGreaterThan(revision);
    await expect(hq.client.deleteConversation(id, revision)).rejects.toMatchObject({
      apiError: { code: "revision_conflict", details: { current } },
    });
    await hq.client.deleteConversation(id, current.revision);
    await expect(hq.client.getConversation(id)).rejects.toMatchObject({ status: 404 });
  });

  test("a running one can't be archived or deleted; an archived one takes no message", async () => {
    const conversation = await hq.newConversation();
    const chat = await hq.follow(conversation);
    const message = messageTo(conversation, "/wait 1000");
    chat.send(message);
    await chat.frame("accepted");
    await expect(hq.client.archiveConversation(conversation.id)).rejects.toMatchObject({
      status: 409,
      apiError: { code: "validation_failed", details: { reason: "running" } },
    });
    const { revision } = await hq.client.getConversation(conversation.id);
    await expect(hq.client.deleteConversation(conversation.id, revision)).rejects.toMatchObject({
      apiError: { code: "conversation_busy" },
    });

    chat.send({ type: "cancel", id: message.id });
    await chat.frame("done");
    const archived = await hq.client.archiveConversation(conversation.id);
    expect(await hq.client.archiveConversation(conversation.id)).toEqual(archived);
    chat.send(messageTo(conversation, "Hello?"));
    await chat.frame("command_rejected");
    expect((await hq.client.restoreConversation(conversation.id)).status).toBe("idle");
  });

  test("pages hold every conversation once, the newest first", async () => {
    const [agent] = await hq.client.listAgents();
    const agentId = agent?.id ?? "";
    for (let at = 0; at < 5; at += 1) await hq.client.createConversation(agentId, randomUUID());
    const all = await hq.client.listConversations({ agentId, limit: 200 });
    const paged = [];
    let cursor: string | null = "";
    do {
      const page = await hq.client.listConversations({ agentId, limit: 2, cursor });
      paged.push(...page.items);
      cursor = page.nextCursor;
    } while (cursor);
    expect(paged).toEqual(all.items);
    const times = paged.map(({ updatedAt }) => updatedAt);
    expect(times).toEqual(times.toSorted().reverse());
  });

  test("older messages come page by page, without a gap", async () => {
    const conversation = await hq.newConversation();
    const chat = await hq.follow(conversation);
    for (const text of ["one", "two", "three"]) {
      const message = messageTo(conversation, text);
      chat.send(message);
      await chat.frame("done", ({ runId }) => runId === message.id);
    }
    const newest = await hq.client.getConversationMessages(conversation.id, { limit: 4 });
    const older = await hq.client.getConversationMessages(conversation.id, {
      limit: 4,
      before: newest.nextCursor ?? "",
    });
    expect([...older.items, ...newest.items].map(({ ordinal }) => ordinal)).toEqual([
      1, 2, 3, 4, 5, 6,
    ]);
    expect(older.nextCursor).toBeNull();
  });
});

test("credentials are listed by name, checked, replaced and removed together", async () => {
  const { client } = hq;
  const check = "/credentials/provider/anthropic/default/check";
  await client.setProviderOAuthCredential({
    provider: "anthropic",
    name: "default",
    access: "access-secret",
    refresh: "refresh-secret",
    expires: 0,
  });
  await client.setCredential("channel:news:token", "token-secret");
  expect(await client.listCredentials()).toEqual([
    "anthropic-api-key:default",
    "anthropic-oauth-refresh:default",
    "channel:news:token",
  ]);
  expect((await hq.request("GET", check)).body.result).toBe("not_checked");
  expect((await hq.request("POST", check)).body.result).toBe("accepted");

  await client.setCredential("anthropic-api-key:default", "an invalid key");
  expect((await hq.request("GET", check)).body).toEqual({ result: "not_checked", checkedAt: null });
  expect((await hq.request("POST", check)).body.result).toBe("not_accepted");
  await client.removeCredential("anthropic-api-key:default");
  await client.removeCredential("channel:news:token");
  expect(await client.listCredentials()).toEqual([]);
});

test("settings are kept", async () => {
  await hq.request("PATCH", "/speech/config", { stt: { language: "de" } });
  await hq.request("PATCH", "/message-routing/config", { mode: "ask" });
  expect((await hq.request("GET", "/speech/config")).body).toEqual({
    config: { stt: { language: "de" } },
  });
  expect((await hq.request("GET", "/message-routing/config")).body).toEqual({
    config: { mode: "ask" },
  });
});
