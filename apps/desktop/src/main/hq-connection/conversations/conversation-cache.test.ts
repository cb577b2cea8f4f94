import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { summary } from "../testing/conversation-fixtures.ts";
import { createConversationCaches } from "./conversation-cache.ts";

let dataDir: string;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), "conversation-cache-"));
});

afterEach(() => rm(dataDir, { recursive: true }));

const folder = () => join(dataDir, "gateway-conversations");
const readIndex = async () => JSON.parse(await readFile(join(folder(), "index.json"), "utf8"));
const cacheFile = async () => {
  const [key = ""] = Object.keys((await readIndex()).gateways);
  return join(folder(), key, "cache.json");
};
const page = (...ids: string[]) => ({ items: ids.map((id) => summary({ id })), nextCursor: null });
const listed = async (found: Promise<{ items: readonly { id: string }[] }>) =>
  (await found).items.map(({ id }) => id);

it("keeps each HQ's list in a file of its own, which the index names", async () => {
  const cacheOf = createConversationCaches(dataDir);
  const cache = cacheOf("hq-1");
  await cache.putConversationPage({ ...page("a", "b"), nextCursor: "next" }, { limit: 50 });
  await cacheOf("hq-2").putConversationPage(page("z"), {});

  expect(await cache.getConversationPage({})).toEqual({ ...page("a", "b"), nextCursor: "next" });
  expect(await cache.getConversationPage({ cursor: "next" })).toEqual({
    items: [],
    nextCursor: null,
  });
  expect(await readIndex()).toEqual({
    schemaVersion: 1,
    gateways: {
      dc266ad7d5691a83140843dd1708d5255df67ad995e47e672810c7a33d9a3926: "hq-1",
      "510999a1327cd4f21447323100b97455d86fe0c14769c561b6939954532a4c39": "hq-2",
    },
  });
});

it("never brings a deleted conversation back, whatever a late page says", async () => {
  const cache = createConversationCaches(dataDir)("hq-1");
  await cache.putConversationPage(page("a", "b", "c"), {});
  await Promise.all([
    cache.removeConversation("b"),
    cache.putConversationPage(page("a", "b"), { agentId: "ada" }),
  ]);
  await cache.putConversations([summary({ id: "b" })]);

  expect(cache.isDeleted("b")).toBe(true);
  expect(await cache.getConversation("b")).toBeNull();
  expect(await listed(cache.getConversationPage({}))).toEqual(["a", "c"]);
  expect(await listed(cache.getConversationPage({ agentId: "ada" }))).toEqual(["a"]);
});

it("puts a new conversation first where it belongs and drops the pages that it moves", async () => {
  const cache = createConversationCaches(dataDir)("hq-1");
  await cache.putConversationPage({ ...page("a", "b"), nextCursor: "2" }, { limit: 2 });
  await cache.putConversationPage(page("c"), { limit: 2, cursor: "2" });
  await cache.putConversationPage(page("c"), { agentId: "bob" });
  await cache.putCreatedConversation(summary({ id: "new", agentId: "ada" }));

  expect(await cache.getConversationPage({ limit: 2 })).toMatchObject({
    items: [{ id: "new" }, { id: "a" }],
    nextCursor: null,
  });
  expect(await listed(cache.getConversationPage({ limit: 2, cursor: "2" }))).toEqual([]);
  expect(await listed(cache.getConversationPage({ agentId: "bob" }))).toEqual(["c"]);
});

it("takes a torn file as empty and replaces it with the next write", async () => {
  const cache = createConversationCaches(dataDir)("hq-1");
  await cache.putConversationPage(page("a"), {});
  const file = await cacheFile();
  await writeFile(file, "{");
  await writeFile(join(folder(), "index.json"), "{");

  expect(await cache.getConversationIds()).toEqual([]);
  await cache.putConversationPage(page("b"), {});
  expect(await createConversationCaches(dataDir)("hq-1").getConversationIds()).toEqual(["b"]);
  expect(Object.values((await readIndex()).gateways)).toEqual(["hq-1"]);
  expect((await readdir(join(file, ".."))).toSorted()).toEqual(["cache.json"]);
});

it("logs a write that fails and goes on", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  await writeFile(join(dataDir, "gateway-conversations"), "a file in the folder's place");
  const cache = createConversationCaches(dataDir)("hq-1");
  await cache.putConversationPage(page("a"), {});
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
