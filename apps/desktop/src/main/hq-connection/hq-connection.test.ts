import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type {
  BrowserViewServerFrame,
  MobileAgentEvent,
  MobileSequencedFrame,
} from "../../shared/chat-frames.ts";
import type {
  ConnectionIssue,
  ConversationBootstrap,
  ConversationSummary,
} from "../../shared/conversations.ts";
import { createHqConnection, type HqConnection } from "./hq-connection.ts";
import {
  createPage,
  type DevelopmentHq,
  memorySettings,
  type Page,
  SECRETS,
  startDevelopmentHq,
} from "./testing/development-hq.ts";
import { patience } from "./testing/patience.ts";

let folder: string;
let hq: DevelopmentHq;
let page: Page;
let connection: HqConnection;
let printed: unknown[];

const connect = (local = hq.local(), settings = memorySettings()) =>
  createHqConnection({
    local,
    settings,
    remoteSecrets: async () => ({ managementToken: SECRETS.management, chatToken: SECRETS.chat }),
    dataDir: join(folder, "desktop"),
    system: { getLocale: () => "de-DE", getLocaleCountryCode: () => "DE" },
    push: page.push,
  });

beforeEach(async () => {
  printed = [];
  for (const level of ["log", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...line) => void printed.push(...line));
  }
  folder = await mkdtemp(join(tmpdir(), "hq-connection-"));
  hq = await startDevelopmentHq(join(folder, "hq"));
  page = createPage();
  connection = connect();
});

afterEach(async () => {
  await connection.close();
  hq.close();
  await rm(folder, { recursive: true });
  vi.restoreAllMocks();
  const told = JSON.stringify([page.events, printed.map(String)]);
  for (const secret of Object.values(SECRETS)) expect(told).not.toContain(secret);
});

/** A new conversation that the page has open. */
async function openChat(): Promise<ConversationSummary> {
  const client = await connection.activeHq.client();
  const [agent] = await client.listAgents();
  const { id: agentId } =
    agent ??
    (await client.createAgent({ name: "Ada", model: "demo/one", systemPrompt: "", tools: [] }));
  const conversation = await connection.conversations.create(agentId, crypto.randomUUID());
  const { throughSeq } = await connection.conversations.bootstrap(conversation);
  await connection.chat.subscribe(conversation, throughSeq);
  return conversation;
}

const frames = () => page.on<MobileSequencedFrame>("chat:frame");
const hasEnded = () => frames().some(({ type }) => type === "done");

const textOf = (events: readonly MobileAgentEvent[]) =>
  events.map((event) => (event.type === "text_delta" ? event.text : "")).join("");

const streamedText = () =>
  textOf(frames().flatMap((frame) => (frame.type === "event" ? [frame.event] : [])));

const storedText = ({ messages }: ConversationBootstrap) =>
  textOf(messages.flatMap(({ content }) => (content.type === "assistant" ? content.events : [])));

const sentFrames = async (type: string) =>
  (await hq.requests()).flatMap(({ frame }) => (frame?.type === type ? [frame] : []));

describe("a new chat", () => {
  it("is subscribed, answered and titled once", async () => {
    expect(await connection.runtime.connect()).toBe(true);
    const conversation = await openChat();
    const turnId = crypto.randomUUID();
    const accepted = await connection.chat.sendMessage(conversation, turnId, "Plan a tea party");
    expect(accepted).toMatchObject({ type: "accepted", id: turnId });
    await page.until(hasEnded);
    await connection.chat.drainBackgroundTasks();

    expect(frames().map(({ seq }) => seq)).toEqual(frames().map((_frame, index) => index + 1));
    const requests = await hq.requests();
    const lines = requests.map(({ method, path }) => `${method} ${path}`);
    const frameTypes = requests.flatMap(({ frame }) => frame?.type ?? []);
    expect(frameTypes).toEqual(["hello", "subscribe_conversation", "message"]);
    expect((await sentFrames("subscribe_conversation"))[0]).toMatchObject({ sinceSeq: 0 });
    expect(Object.keys((await sentFrames("message"))[0] ?? {})).toEqual([
      "type",
      "id",
      "agentId",
      "channelId",
      "conversationId",
      "text",
      "location",
      "resumable",
    ]);
    expect(lines.filter((line) => line.endsWith("/conversation-title"))).toHaveLength(1);
    // The end of the run may overtake a title on its way, which is then sent once more.
    const titles = requests.filter(({ method, status }) => method === "PATCH" && status === 200);
    expect(titles).toHaveLength(1);
    const titled = await connection.conversations.find(conversation);
    expect(titled?.title).not.toBe("New Conversation");
  });
});

describe("a reply", () => {
  const words = "one two three four five six seven eight nine ten";
  const say = { scenarios: { count: [{ say: words, wordsPerSecond: 200 }] } };

  it.each([
    ["the socket closes after frame 6", { closeAfter: { seq: 6, code: 1011 } }, 6],
    ["frame 7 is missing", { skip: [7] }, 6],
  ])("is whole and in order when %s", async (_case, faults, resumedFrom) => {
    await hq.play({ ...say, frames: faults });
    await connection.runtime.connect();
    const conversation = await openChat();
    await connection.chat.sendMessage(conversation, crypto.randomUUID(), "count");
    await page.until(hasEnded);

    expect(frames().map(({ seq }) => seq)).toEqual(frames().map((_frame, index) => index + 1));
    const bootstrap = await connection.conversations.bootstrap(conversation);
    expect(streamedText()).toBe(words);
    expect(storedText(bootstrap)).toBe(words);
    expect((await sentFrames("subscribe_conversation")).map(({ sinceSeq }) => sinceSeq)).toEqual([
      0,
      resumedFrom,
    ]);
    expect(page.on("chat:connectionError")).toEqual([]);
  });
});

describe("while an agent works", () => {
  const say = (text: string) => ({ say: text, wordsPerSecond: 500 });
  const typesOf = () => frames().map(({ type }) => type);

  it("takes answers, and follow-ups that can be changed and withdrawn", async () => {
    const question = { question: "Green or black?", options: ["Green", "Black"] };
    await hq.play({ scenarios: { ask: [{ ask: question }, say("Fine.")] } });
    await connection.runtime.connect();
    const conversation = await openChat();
    const turnId = crypto.randomUUID();
    await connection.chat.sendMessage(conversation, turnId, "ask");

    const enqueue = async (text: string) => {
      const ids = { commandId: crypto.randomUUID(), inputId: crypto.randomUUID() };
      const request = { ...ids, text, behavior: "followUp" } as const;
      return (await connection.chat.enqueueInput(conversation, request)).input;
    };
    const kept = await enqueue("milk");
    const withdrawn = await enqueue("sugar");
    const commandId = crypto.randomUUID();
    const { inputId, revision } = kept;
    const change = { commandId, inputId, expectedRevision: revision, text: "oat milk" };
    expect(await connection.chat.editFollowUp(conversation, change)).toMatchObject({
      input: { text: "oat milk" },
    });
    const removal = [crypto.randomUUID(), withdrawn.inputId, withdrawn.revision] as const;
    await connection.chat.removeFollowUp(conversation, ...removal);

    const asked = () =>
      frames().flatMap((frame) =>
        frame.type === "event" && frame.event.type === "question" ? [frame.event] : [],
      )[0];
    await page.until(() => asked() !== undefined);
    const questionId = String(asked()?.id);
    connection.chat.answerQuestion(conversation, turnId, questionId, "Green", "token");
    await page.until(() => typesOf().filter((type) => type === "done").length === 2);
    expect(typesOf()).toContain("input_delivered");
    expect(page.on("chat:commandError")).toEqual([]);
  });

  it("holds follow-ups back after a stop until they are resumed", async () => {
    await hq.play({ scenarios: { wait: [{ waitMs: 5000 }] } });
    await connection.runtime.connect();
    const conversation = await openChat();
    const turnId = crypto.randomUUID();
    await connection.chat.sendMessage(conversation, turnId, "wait");
    const ids = { commandId: crypto.randomUUID(), inputId: crypto.randomUUID() };
    await connection.chat.enqueueInput(conversation, { ...ids, text: "go", behavior: "followUp" });
    connection.chat.cancel(conversation, turnId, "token");
    await page.until(() => typesOf().includes("queue_paused"));
    const paused = frames().find(({ type }) => type === "queue_paused");
    const revision = paused?.type === "queue_paused" ? paused.queueRevision : -1;
    await connection.chat.resumeFollowUps(conversation, crypto.randomUUID(), revision);
    await page.until(() => typesOf().includes("input_delivered"));
  });

  it("shows its browser live", async () => {
    await hq.play({ scenarios: { look: [{ browser: "agent" }, { waitMs: 5000 }] } });
    await connection.runtime.connect();
    const conversation = await openChat();
    await connection.chat.sendMessage(conversation, crypto.randomUUID(), "look");
    await page.until(() => page.on("chat:browserSession").length > 0);
    await connection.browserView.start(conversation, "viewer");
    const shown = () => page.on<BrowserViewServerFrame>("browser-view:frame");
    await page.until(() => shown().some(({ type }) => type === "browser_view_frame"));
    connection.browserView.send({ type: "browser_view_ack", id: "viewer", seq: 1 });
    connection.releasePage();
    expect(shown()[0]).toMatchObject({ type: "browser_view_started", id: "viewer" });
  });
});

describe("an HQ that refuses the chat", () => {
  it("is reported once for a wrong token and not tried again", async () => {
    connection = connect(hq.local({ chat: "an old token" }));
    await connection.runtime.connect();
    await expect(openChat()).rejects.toThrow("Gateway authorization failed.");
    expect(page.on<ConnectionIssue>("chat:connectionError")).toEqual([
      expect.objectContaining({ kind: "repair_required", retryable: false, closeCode: 4401 }),
    ]);
  });

  it("is reported with the wait that it asks for", async () => {
    const close = { code: 4429, reason: `{"retryAfterMs":2500}` };
    await hq.play({ commands: [{ type: "subscribe_conversation", close, times: 1 }] });
    await connection.runtime.connect();
    await expect(openChat()).rejects.toThrow("Gateway rate limit reached.");
    expect(page.on<ConnectionIssue>("chat:connectionError")).toEqual([
      expect.objectContaining({ kind: "rate_limited", retryable: true, retryAfterMs: 2500 }),
    ]);
  });
});

describe("the HQ's state", () => {
  const changed = { type: "changed", conversation: { id: "*", origin: "gateway" } };

  it("decides whether conversations can change", async () => {
    await connection.runtime.connect();
    const conversation = await openChat();
    await connection.conversations.list({ limit: 50 });
    expect(page.on("chat:conversationInvalidated")).toContainEqual(changed);
    expect(await connection.activeHq.profile()).toMatchObject({
      mode: "local",
      gatewayId: expect.any(String),
      capabilities: expect.arrayContaining(["chat-archive-v1"]),
    });

    hq.close();
    await connection.runtime.goOffline();
    const { items, gatewayOnline } = await connection.conversations.list({ limit: 50 });
    expect(gatewayOnline).toBe(false);
    expect(items).toMatchObject([{ id: conversation.id, offline: true }]);
    await expect(connection.chat.subscribe(conversation, 0)).rejects.toThrow(
      "HQ offline — cached conversations are read-only",
    );

    hq = await startDevelopmentHq(join(folder, "hq"));
    await connection.close();
    connection = connect();
    expect(await connection.runtime.connect()).toBe(true);
    await connection.chat.subscribe(conversation, 0);
  });

  it("comes about also while the disk is full", async () => {
    const settings = memorySettings();
    vi.spyOn(settings, "set").mockRejectedValue(new Error("ENOSPC: no space left on device"));
    connection = connect(hq.local(), settings);
    expect(await connection.runtime.connect()).toBe(true);
    await openChat();
  });

  it("is explained when the HQ can't be used, and the pages read once that it is so", async () => {
    await connection.runtime.connect();
    await hq.play({ http: [{ route: "GET /health", change: { contractVersion: 2 } }] });
    expect(await connection.runtime.connect()).toBe(false);
    expect(page.on("chat:connectionError")).toEqual([
      {
        conversation: { id: "*", origin: "gateway" },
        kind: "update_required",
        message: "This HQ does not support this version of orvanta. Update the HQ, then try again.",
        retryable: false,
      },
    ]);
    expect((await connection.conversations.list()).gatewayOnline).toBe(false);
    await connection.runtime.connect();
    expect(page.on("chat:conversationInvalidated")).toEqual([changed, changed]);
  });

  it("counts only as the newest attempt found it", async () => {
    await hq.play({ http: [{ route: "GET /identity", delayMs: 500 }] });
    const overtaken = connection.runtime.connect();
    await vi.waitFor(async () => expect(await hq.requests()).toHaveLength(1), patience);
    await connection.runtime.goOffline();
    expect(await overtaken).toBeNull();
    expect(await connection.activeHq.profile()).toEqual({ mode: "local" });
    expect(page.on("chat:connectionError")).toEqual([]);
  });

  it("stays the same HQ when its registration gives it another id", async () => {
    await connection.runtime.connect();
    await hq.play({ http: [{ route: "GET /identity", change: { gatewayId: "registered" } }] });
    await connection.runtime.connect();
    expect(await connection.activeHq.profile()).toMatchObject({ gatewayId: "registered" });
    expect(page.on("gateway:switched")).toEqual([]);
  });

  it("is forgotten while another HQ takes its place, even one of the same id or out of reach", async () => {
    const otherFolder = await mkdtemp(join(tmpdir(), "hq-connection-other-"));
    const other = await startDevelopmentHq(otherFolder);
    onTestFinished(async () => {
      other.close();
      await rm(otherFolder, { recursive: true });
    });
    const settings = memorySettings();
    connection = connect(hq.local(), settings);
    const switchTo = async (relay: DevelopmentHq | null) => {
      const ports = await relay?.local().ports();
      await settings.set({
        gatewayConnection: {
          mode: "relay",
          managementBaseUrl: `http://127.0.0.1:${ports?.managementPort ?? 1}`,
          chatBaseUrl: `ws://127.0.0.1:${ports?.channelPort ?? 1}`,
        },
      });
    };
    const state = async () => ({
      switches: page.on("gateway:switched").length,
      chats: (await connection.conversations.list()).items.length,
    });
    const identity = { route: "GET /identity", change: { gatewayId: "vps-1" } };
    for (const one of [hq, other]) await one.play({ http: [identity] });

    await switchTo(hq);
    await connection.runtime.connect();
    await openChat();
    await connection.runtime.goOffline();
    await connection.runtime.connect();
    expect(await state()).toEqual({ switches: 0, chats: 1 });

    // The first relay's late answer must not give its name to the second.
    await hq.play({ http: [{ ...identity, delayMs: 300 }] });
    const asked = async () => (await hq.requests()).filter(({ path }) => path === "/health").length;
    const before = await asked();
    const overtaken = connection.runtime.connect();
    await vi.waitFor(async () => expect(await asked()).toBeGreaterThan(before), patience);
    await switchTo(other);
    await overtaken;
    expect(await connection.activeHq.profile()).not.toHaveProperty("gatewayId");
    await connection.runtime.connect();
    expect(await state()).toEqual({ switches: 1, chats: 0 });

    await openChat();
    await switchTo(hq);
    await connection.runtime.connect();
    expect(await state()).toEqual({ switches: 2, chats: 1 });

    await switchTo(null);
    expect(await connection.runtime.connect()).toBe(false);
    expect(await state()).toEqual({ switches: 3, chats: 0 });
  });

  it("survives a torn cache file", async () => {
    await connection.runtime.connect();
    await openChat();
    await connection.close();
    const caches = join(folder, "desktop", "gateway-conversations");
    const [key = ""] = (await readdir(caches)).filter((name) => name !== "index.json");
    const file = join(caches, key, "cache.json");
    await writeFile(file, "{");
    connection = connect();
    await connection.runtime.connect();
    expect((await connection.conversations.list()).items).toHaveLength(1);
    await openChat();
    await connection.close();
    expect(Object.keys(JSON.parse(await readFile(file, "utf8")).conversations)).toHaveLength(2);
  });
});
