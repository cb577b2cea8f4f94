import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ConversationSummary } from "../../shared/conversations.ts";
import type { Outcome } from "../../shared/failure-kinds.ts";
import { createHqConnection, type HqConnection } from "../hq-connection/hq-connection.ts";
import {
  createPage,
  type DevelopmentHq,
  memorySettings,
  type Page,
  startDevelopmentHq,
} from "../hq-connection/testing/development-hq.ts";
import { patience } from "../hq-connection/testing/patience.ts";
import { registerChatChannels } from "./chat-channels.ts";
import { createPageCalls, type PageCalls } from "./testing/page-calls.ts";

let folder: string;
let hq: DevelopmentHq;
let connection: HqConnection;
let page: Page;
let calls: PageCalls;
let agentId: string;

const ask = (channel: string, ...args: unknown[]) =>
  calls.invoke(channel, ...args) as Promise<Outcome<unknown>>;

async function create(): Promise<ConversationSummary> {
  const created = await calls.ask("chat:createConversation", agentId, crypto.randomUUID());
  return created as ConversationSummary;
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "chat-channels-"));
  hq = await startDevelopmentHq(join(folder, "hq"));
  page = createPage();
  connection = createHqConnection({
    local: hq.local(),
    settings: memorySettings(),
    remoteSecrets: async () => undefined,
    dataDir: join(folder, "desktop"),
    system: { getLocale: () => "de", getLocaleCountryCode: () => "" },
    push: page.push,
  });
  calls = createPageCalls();
  registerChatChannels(calls.channels, connection);
  await connection.runtime.connect();
  const client = await connection.activeHq.client();
  const agent = { name: "Ada", model: "demo/one", systemPrompt: "", tools: [] };
  agentId = (await client.createAgent(agent)).id;
});

afterEach(async () => {
  await connection.close();
  hq.close();
  await rm(folder, { recursive: true });
});

it("answer a refusal with the HQ's own record", async () => {
  const chat = await create();
  await ask("chat:renameConversation", chat, chat.revision, "Tea");
  expect(await ask("chat:renameConversation", chat, chat.revision, "Coffee")).toMatchObject({
    failure: {
      apiError: { code: "revision_conflict", details: { current: { title: "Tea" } } },
    },
  });
});

it("answer why a chat can't be archived, and refuse to change an archived one", async () => {
  const chat = await create();
  await hq.play({ scenarios: { wait: [{ waitMs: 5000 }] } });
  await ask("chat:subscribeConversation", chat, 0);
  expect(await ask("chat:sendMessage", chat, "turn", "wait")).toHaveProperty("value");
  expect(await ask("chat:archiveConversation", chat)).toEqual({
    value: { ok: false, reason: "running", message: expect.any(String) },
  });

  await ask("chat:cancel", chat, "turn", "token");
  await page.until(() => page.on<{ type: string }>("chat:frame").at(-1)?.type === "done");
  expect(await ask("chat:archiveConversation", chat)).toMatchObject({
    value: { ok: true, conversation: { status: "archived" } },
  });
  expect(await ask("chat:subscribeConversation", chat, 0)).toEqual({
    failure: {
      message: "This conversation is read-only.",
      apiError: {
        code: "validation_failed",
        error: "This conversation is read-only.",
        retryable: false,
      },
    },
  });
});

it("tell an overtaken command and an unreachable HQ apart", async () => {
  const chat = await create();
  await hq.play({ commands: [{ type: "message", ignore: true }] });
  await ask("chat:subscribeConversation", chat, 0);
  const sent = ask("chat:sendMessage", chat, "turn", "hi");
  await vi.waitUntil(
    async () => (await hq.requests()).some(({ frame }) => frame?.type === "message"),
    patience,
  );
  await connection.runtime.connect();
  expect(await sent).toEqual({
    failure: {
      kind: "superseded",
      message: "HQ did not confirm this. Try again.",
    },
  });

  hq.close();
  const message = "HQ offline — cached conversations are read-only";
  expect(await ask("chat:createConversation", agentId, "r")).toEqual({
    failure: {
      message,
      kind: "hqUnreachable",
      apiError: { code: "gateway_offline", error: message, retryable: true },
    },
  });
  expect(await ask("chat:listConversations")).toMatchObject({ value: { gatewayOnline: false } });
});
