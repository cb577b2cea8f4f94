import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { HqConversationSummary } from "../../../shared/conversations.ts";
import type { ConversationListParams } from "../management/gateway-management-client.ts";
import { GatewayManagementClient } from "../management/gateway-management-client.ts";
import {
  type Answer,
  type AnsweringServer,
  startAnsweringServer,
} from "../testing/answering-server.ts";
import { summary } from "../testing/conversation-fixtures.ts";
import { createConversationCaches } from "./conversation-cache.ts";
import { createConversationController } from "./conversation-controller.ts";
import { createConversationRepository } from "./conversation-repository.ts";

const OFFLINE = "HQ offline — cached conversations are read-only";
const ref = (id: string) => ({ id, origin: "gateway" }) as const;

let dataDir: string;
let caches: ReturnType<typeof createConversationCaches>;
let hq: AnsweringServer;
/** What the HQ holds, and how it answers everything while this is set. */
let rows: HqConversationSummary[];
let trouble: Answer | undefined;
/** What it does when it is asked for a change. */
let makes: ((id: string) => Answer) | undefined;
/** The one conversation that the HQ can't read. */
let broken: string | undefined;
let listed: string[];
let nextCursor: string | null;
let deleted: string[];

const found = (id: string): Answer => {
  if (id === broken) return { status: 500 };
  const row = rows.find((each) => each.id === id);
  return row
    ? { body: row }
    : { status: 404, body: { code: "not_found", error: "Gone.", retryable: false } };
};

function setUp(online = true, cache = caches.of("hq-1")) {
  const controller = createConversationController();
  const repository = createConversationRepository({
    client: new GatewayManagementClient(hq.url, "bearer"),
    cache,
    onDeleted: ({ id }) => deleted.push(id),
  });
  controller.configure({ online, repository });
  return controller;
}

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), "conversations-"));
  caches = createConversationCaches(dataDir);
  rows = ["a", "b", "c", "d", "e", "f"].map((id) => summary({ id }));
  listed = rows.map(({ id }) => id);
  nextCursor = null;
  trouble = undefined;
  makes = undefined;
  broken = undefined;
  deleted = [];
  hq = await startAnsweringServer(({ line }) => {
    const [method, path = ""] = line.split(" ");
    if (trouble) return trouble;
    if (makes && method !== "GET") return makes(path.split("/")[2] ?? "");
    if (method === "POST") return { body: summary({ id: "new" }) };
    return path.startsWith("/conversations?") || path === "/conversations"
      ? { body: { items: rows.filter(({ id }) => listed.includes(id)), nextCursor } }
      : found(path.split("/")[2] ?? "");
  });
});

afterEach(async () => {
  hq.close();
  await rm(dataDir, { recursive: true });
});

describe("while the HQ can't be reached", () => {
  const starting = { code: "gateway_offline", error: "Starting.", retryable: true };

  it.each<[string, Answer | "gone"]>([
    ["a 502", { status: 502 }],
    ["the HQ's own word", { status: 503, body: starting }],
    ["a refused connection", "gone"],
    ["a relay's page", { status: 404, type: "text/html", body: "<h1>No such tunnel</h1>" }],
    ["a tunnel's word", { status: 530, type: "text/plain", body: "error code: 1033" }],
  ])("lists the cached conversations read-only and refuses changes: %s", async (_case, failure) => {
    const controller = setUp();
    const online = await controller.list();
    expect(online).toMatchObject({ authority: "gateway", gatewayOnline: true, nextCursor: null });
    expect(online.items[0]).toEqual({
      ...summary({ id: "a" }),
      origin: "gateway",
      offline: false,
    });

    if (failure === "gone") hq.close();
    else trouble = failure;
    const cached = await controller.list();
    expect(cached).toMatchObject({ authority: "gateway", gatewayOnline: false });
    expect(cached.items).toHaveLength(6);
    expect(cached.items.every(({ offline }) => offline)).toBe(true);
    expect(await controller.find(ref("b"))).toMatchObject({ id: "b", offline: true });
    await expect(controller.find(ref("never listed"))).rejects.toThrow(OFFLINE);
    await expect(controller.bootstrap(ref("b"))).rejects.toThrow(OFFLINE);
    await expect(controller.create("ada", "r")).rejects.toThrow(OFFLINE);
  });

  it("takes changes again only after a read succeeded", async () => {
    const controller = setUp();
    trouble = { status: 502 };
    await expect(controller.create("ada", "r")).rejects.toThrow(OFFLINE);
    trouble = undefined;
    const before = hq.requests.length;
    await expect(controller.create("ada", "r")).rejects.toThrow(OFFLINE);
    expect(hq.requests).toHaveLength(before);
    await controller.list();
    await expect(controller.create("ada", "r")).resolves.toMatchObject({ id: "new" });
  });

  it.each<[string, Answer]>([
    ["with the connection", { isLost: true }],
    ["behind a relay", { status: 502, type: "text/html", body: "<h1>Bad gateway</h1>" }],
  ])("takes a change as made when only its answer was lost %s", async (_case, lost) => {
    const controller = setUp();
    await controller.list();
    makes = (id) => {
      rows = rows.map((row) => (row.id === id ? { ...row, title: "New" } : row));
      return lost;
    };
    const renamed = controller.patch(ref("a"), 1, { title: "New" });
    await expect(renamed).resolves.toMatchObject({ id: "a", title: "New", offline: false });
    makes = (id) => {
      rows = rows.filter((row) => row.id !== id);
      return lost;
    };
    await controller.delete(ref("b"), 1);
    expect(deleted).toEqual(["b"]);
    makes = () => {
      rows = [summary({ id: "new" }), ...rows];
      listed.push("new");
      return lost;
    };
    await expect(controller.create("ada", "r")).resolves.toMatchObject({ id: "new" });
    makes = () => lost;
    await expect(controller.create("ada", "r")).rejects.toThrow("Try again");
    await expect(controller.patch(ref("a"), 1, { title: "Newer" })).rejects.toThrow("Try again");
    expect(hq.lines().filter((line) => !line.startsWith("GET"))).toEqual([
      "PATCH /conversations/a",
      "DELETE /conversations/b",
      "POST /conversations",
      "POST /conversations",
      "PATCH /conversations/a",
    ]);
  });

  it("shows other failures as they are", async () => {
    const controller = setUp();
    trouble = { status: 503 };
    await expect(controller.list()).rejects.toThrow("HQ GET /conversations failed: 503");
    await expect(controller.create("ada", "r")).rejects.toMatchObject({ status: 503 });
  });
});

describe("conversations that were deleted elsewhere", () => {
  it("count as deleted when they are to be deleted here too", async () => {
    rows = [];
    await expect(setUp().delete(ref("a"), 1)).resolves.toBeUndefined();
  });

  it("are found out on the first full page after a gap, and only there", async () => {
    await setUp().list();
    rows = rows.filter(({ id }) => id !== "b").map((row) => ({ ...row, revision: 2 }));
    rows[1] = summary({ id: "c", status: "deleted" });
    listed = ["a"];

    const controller = setUp();
    await controller.list({ agentId: "ada" });
    await controller.list({ cursor: "2" });
    expect(deleted).toEqual([]);

    hq.requests.length = 0;
    await controller.list();
    expect(hq.lines()).toHaveLength(6);
    expect(deleted.toSorted()).toEqual(["b", "c"]);
    await controller.list();
    expect(hq.lines()).toHaveLength(7);

    trouble = { status: 502 };
    expect(await controller.find(ref("b"))).toBeNull();
    expect(await controller.find(ref("d"))).toMatchObject({ revision: 2 });
  });

  it("are only looked for where the page would list them, and by one of several lists", async () => {
    const days = ["a", "b", "c", "d", "e"];
    rows = days.map((id, day) => summary({ id, updatedAt: `2026-03-0${9 - day}T00:00:00Z` }));
    await setUp().list();
    listed = ["a", "c"];
    nextCursor = "older";
    rows = rows.filter(({ id }) => id !== "b" && id !== "d");
    const controller = setUp();
    hq.requests.length = 0;
    await Promise.all([controller.list(), controller.list(), controller.list()]);
    expect(hq.lines()).toHaveLength(4);
    expect(deleted).toEqual(["b"]);
  });

  it("are looked for again when a read failed", async () => {
    await setUp().list();
    rows = rows.filter(({ id }) => id !== "b" && id !== "c");
    broken = "b";
    const controller = setUp();
    await controller.list();
    expect(deleted).toEqual(["c"]);
    broken = undefined;
    await controller.list();
    expect(deleted).toEqual(["c", "b"]);
  });

  it("are not told by a relay's 404, which only says that the HQ is away", async () => {
    const controller = setUp();
    await controller.list();
    trouble = { status: 404, type: "text/plain", body: "404 page not found" };
    expect(await controller.find(ref("a"))).toMatchObject({ id: "a", offline: true });
    expect(deleted).toEqual([]);
  });

  it("are gone when asked for", async () => {
    const controller = setUp();
    rows = [summary({ id: "a", status: "deleted" }), summary({ id: "c", status: "archived" })];
    expect(await controller.find(ref("a"))).toBeNull();
    expect(await controller.find(ref("b"))).toBeNull();
    expect(await controller.find(ref("c"))).toMatchObject({ status: "archived", offline: false });
    expect(deleted).toEqual(["a", "b"]);
  });
});

it("knows nothing before there is an HQ, and only reads from one that isn't verified", async () => {
  const controller = createConversationController();
  expect(await controller.list()).toEqual({
    items: [],
    nextCursor: null,
    authority: "unresolved",
    gatewayOnline: false,
  });
  await expect(controller.find(ref("a"))).rejects.toThrow(OFFLINE);

  const unverified = setUp(false);
  expect(await unverified.find(ref("a"))).toMatchObject({ offline: true });
  await expect(unverified.archive(ref("a"))).rejects.toThrow(OFFLINE);
});

it("calls a list from the cache offline, also when another read reaches the HQ meanwhile", async () => {
  const cache = caches.of("hq-1");
  const controller = setUp(true, {
    ...cache,
    async getConversationPage(params: ConversationListParams) {
      trouble = undefined;
      await controller.find(ref("a"));
      return cache.getConversationPage(params);
    },
  });
  trouble = { status: 502 };
  expect(await controller.list()).toMatchObject({ gatewayOnline: false });
});
