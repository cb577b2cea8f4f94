import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { SettingsPatch } from "../../shared/settings.ts";
import { createDraftStore } from "./draft-store.ts";
import { createSettingsStore } from "./settings-store.ts";

let dir: string;
let path: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), "orvanta-settings-"));
  path = join(dir, "settings.json");
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

const written = () => JSON.parse(readFileSync(path, "utf8"));

test("changes made at once all survive, and a key without a value goes", async () => {
  const store = createSettingsStore(dir);
  await store.set({ setupCompletedAt: "2026-01-01T00:00:00Z" });
  const changes = Array.from({ length: 50 }, (_, index) => ({ [`key${index}`]: index }));
  await Promise.all(changes.map((change) => store.set(change)));
  await store.set({ setupCompletedAt: undefined });
  expect(written()).toEqual(Object.assign({}, ...changes));
  expect(readdirSync(dir)).toEqual(["settings.json"]);
});

test.each(['{ "activeHqId": ', "null", "[1]"])("a damaged file is kept aside: %s", async (text) => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  writeFileSync(path, text);
  const store = createSettingsStore(dir);
  expect(await store.get()).toEqual({});
  await store.set({ closeSheetSeen: false });
  expect(written()).toEqual({ closeSheetSeen: false });
  const kept = readdirSync(dir).find((name) => /^settings\.json\.\d+\.bak$/.test(name)) ?? "";
  expect(readFileSync(join(dir, kept), "utf8")).toBe(text);
  expect(warn).toHaveBeenCalledWith(
    `[settings] settings.json does not parse; kept it as ${join(dir, kept)}`,
  );
});

test("a damaged file stays in its place until another one takes it", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const text = '{ "activeHqId": "1234';
  writeFileSync(path, text);
  const unwritable = { defaultModel: 1n } as unknown as SettingsPatch;
  await expect(createSettingsStore(dir).set(unwritable)).rejects.toThrow("BigInt");
  expect(readFileSync(path, "utf8")).toBe(text);
});

test("a file that can't be read for a moment changes nothing", async () => {
  const store = createSettingsStore(dir);
  const gatewayConnection = { mode: "relay" } as const;
  await store.set({ gatewayConnection: { mode: "local" } });
  await store.get();
  await store.set({ gatewayConnection });
  const atNextStart = createSettingsStore(dir);
  expect(await atNextStart.damagedText()).toBeNull();
  rmSync(path);
  mkdirSync(path);
  expect(await store.get()).toEqual({ gatewayConnection });
  expect(await atNextStart.get()).toEqual({ gatewayConnection });
  rmSync(path, { recursive: true });
  expect(await store.get()).toEqual({});
});

test("what a crash left of the drafts is gone with the next start", async () => {
  const left = `drafts.json.${randomUUID()}.tmp`;
  writeFileSync(join(dir, left), "{}");
  expect(await createDraftStore(dir).read()).toEqual({});
  expect(readdirSync(dir)).toEqual([]);
});

test("a killed application leaves the last word that was typed, and nothing of what was sent", async () => {
  const drafts = createDraftStore(dir);
  drafts.write({ message: "Hello", pictures: "elsewhere" });
  await drafts.save();
  drafts.write({ message: null, pictures: null });
  for (const message of ["H", "Half", "Half a\nthought"]) drafts.write({ message });
  expect(await createDraftStore(dir).read()).toEqual({ message: "Half a\nthought" });
});

test("the end of the application finds everything that was typed, also during a save", async () => {
  const drafts = createDraftStore(dir);
  const stored = () => JSON.parse(readFileSync(join(dir, "drafts.json"), "utf8"));
  drafts.write({ message: "Half", sent: "Hello" });
  const saving = drafts.save();
  await vi.waitFor(() => expect(readdirSync(dir)).not.toEqual([]));
  drafts.write({ message: "Half a thought", sent: null });
  await saving;
  expect(await createDraftStore(dir).read()).toEqual({ message: "Half a thought" });
  await drafts.save();
  expect(stored()).toEqual({ message: "Half a thought" });
});

test("what was typed while the disk took nothing is on it soon after, also if nobody types on", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, "error").mockReturnValue();
  const file = join(dir, "drafts.json");
  mkdirSync(file);
  const drafts = createDraftStore(dir);
  drafts.write({ message: "Half a thought" });
  await drafts.save();
  expect(drafts.isStuck()).toBe(true);
  rmSync(file, { recursive: true });
  vi.runOnlyPendingTimers();
  await drafts.read();
  expect(drafts.isStuck()).toBe(false);
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ message: "Half a thought" });
});

test("a failed change rejects alone and leaves nothing behind", async () => {
  const store = createSettingsStore(join(dir, "later"));
  await expect(store.set({ closeSheetSeen: true })).rejects.toThrow("ENOENT");
  mkdirSync(join(dir, "later"));
  await store.set({ defaultModel: "m" });
  expect(await store.get()).toEqual({ defaultModel: "m" });
});
