import { mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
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
  const caches = createConversationCaches(dataDir);
  const cache = caches.of("hq-1");
  await cache.putConversationPage({ ...page("a", "b"), nextCursor: "next" }, { limit: 50 });
  await caches.of("hq-2").putConversationPage(page("z"), {});
  await caches.flush();

  const again = createConversationCaches(dataDir).of("hq-1");
  expect(await again.getConversationPage({})).toEqual({ ...page("a", "b"), nextCursor: "next" });
  expect(await again.getConversationPage({ cursor: "next" })).toEqual({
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
  const cache = createConversationCaches(dataDir).of("hq-1");
  await cache.putConversationPage(page("a", "b", "c"), {});
  await Promise.all([
    cache.removeConversation("b"),
    cache.putConversationPage(page("a", "b"), { agentId: "ada" }),
  ]);
  await cache.putConversation(summary({ id: "b" }));

  expect(cache.isDeleted("b")).toBe(true);
  expect(await cache.getConversation("b")).toBeNull();
  expect(await listed(cache.getConversationPage({}))).toEqual(["a", "c"]);
  expect(await listed(cache.getConversationPage({ agentId: "ada" }))).toEqual(["a"]);
});

it("puts a new conversation first where it belongs and drops the pages that it moves", async () => {
  const cache = createConversationCaches(dataDir).of("hq-1");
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

it("lists what others have begun since, but neither a sub-agent's nor what a later page holds", async () => {
  const cache = createConversationCaches(dataDir).of("hq-1");
  const onDay = (id: string, day: number) => summary({ id, updatedAt: `2026-03-0${day}` });
  await cache.putConversationPage({ items: [onDay("a", 5), onDay("b", 4)], nextCursor: "2" }, {});
  await cache.putConversation(onDay("old", 1));
  await cache.putConversation({ ...onDay("child", 6), kind: "subagent" });
  expect(await listed(cache.getConversationPage({}))).toEqual(["a", "b"]);
  await cache.putConversation(onDay("from a phone", 6));
  expect(await listed(cache.getConversationPage({}))).toEqual(["from a phone", "a", "b"]);
});

it("keeps in its file what the first pages list and what was used last, but no sub-agent's", async () => {
  const caches = createConversationCaches(dataDir);
  const cache = caches.of("hq-1");
  const ids = (name: string, count: number) => Array.from({ length: count }, (_, at) => name + at);
  for (const id of ids("used", 60)) await cache.putConversation(summary({ id }));
  await cache.putConversation(summary({ id: "child", kind: "subagent" }));
  await cache.putConversationPage({ ...page("a", "b"), nextCursor: "2" }, {});
  await cache.putConversationPage(page(...ids("older", 500)), { cursor: "2" });
  await caches.flush();
  expect((await cache.getConversationPage({ cursor: "2" })).items).toHaveLength(500);

  const kept = await createConversationCaches(dataDir).of("hq-1").getConversations();
  expect(kept.map(({ id }) => id)).toEqual([...ids("used", 60).slice(10), "a", "b"]);
});

it("writes many changes at once, and nothing when none of them changed anything", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const caches = createConversationCaches(dataDir);
  const cache = caches.of("hq-1");
  for (const id of ["a", "b", "c"]) await cache.putConversation(summary({ id }));
  await expect(readdir(folder())).rejects.toThrow("ENOENT");
  await vi.runAllTimersAsync();
  await caches.flush();
  const before = await stat(await cacheFile());
  await cache.putConversation(summary({ id: "c" }));
  await caches.flush();
  expect((await stat(await cacheFile())).ino).toBe(before.ino);
});

it("takes a torn file as empty and replaces it with the next write", async () => {
  const write = async (id: string) => {
    const caches = createConversationCaches(dataDir);
    await caches.of("hq-1").putConversationPage(page(id), {});
    await caches.flush();
  };
  await write("a");
  const file = await cacheFile();
  await writeFile(file, "{");
  await writeFile(join(folder(), "index.json"), "{");

  await write("b");
  const [kept] = await createConversationCaches(dataDir).of("hq-1").getConversations();
  expect(kept?.id).toBe("b");
  expect(Object.values((await readIndex()).gateways)).toEqual(["hq-1"]);
  expect((await readdir(join(file, ".."))).toSorted()).toEqual(["cache.json"]);
});

it("leaves out an odd list of its file, which would fail every change", async () => {
  const caches = createConversationCaches(dataDir);
  await caches.of("hq-1").putConversationPage(page("a"), {});
  await caches.of("hq-1").putConversationPage(page("a"), { agentId: "ada" });
  await caches.flush();
  const file = await cacheFile();
  const kept = JSON.parse(await readFile(file, "utf8"));
  for (const key of Object.keys(kept.listPages).slice(1)) kept.listPages[key] = { ids: null };
  await writeFile(file, JSON.stringify(kept));

  const cache = createConversationCaches(dataDir).of("hq-1");
  await cache.putCreatedConversation(summary({ id: "new" }));
  expect(await listed(cache.getConversationPage({}))).toEqual(["new", "a"]);
  expect(await listed(cache.getConversationPage({ agentId: "ada" }))).toEqual([]);
});

it("logs a write that fails and goes on", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  await writeFile(join(dataDir, "gateway-conversations"), "a file in the folder's place");
  const caches = createConversationCaches(dataDir);
  await caches.of("hq-1").putConversationPage(page("a"), {});
  await caches.flush();
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
