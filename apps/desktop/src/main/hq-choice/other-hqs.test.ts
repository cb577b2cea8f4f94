import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AccountHqSummary } from "../../shared/account.ts";
import { newHqId } from "../lib/hq-id.ts";
import { createOtherHqs } from "./other-hqs.ts";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "orvanta-others-"));
  vi.stubEnv("ORVANTA_HOME", home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/** The folder of an HQ that was last used in this year; none has ever run in it without one. */
function hqFolder(displayName: string, lastUsed?: number, more: object = {}) {
  const hqId = newHqId();
  const dir = join(home, hqId);
  mkdirSync(dir);
  writeFileSync(join(dir, "hq.json"), JSON.stringify({ hqId, displayName, ...more }));
  if (lastUsed) {
    mkdirSync(join(dir, "logs"));
    const log = join(dir, "logs/hq.log");
    writeFileSync(log, "");
    const date = new Date(`${lastUsed}-01-01`);
    utimesSync(log, date, date);
  }
  return { hqId, dir };
}

const registered = (status: string, ...folders: { hqId: string }[]): AccountHqSummary[] =>
  folders.map(({ hqId }) => ({
    gatewayId: `account:${hqId}`,
    displayName: null,
    hqVersion: null,
    status,
    createdAt: 0,
  }));

type Deps = Parameters<typeof createOtherHqs>[0];

const othersBeside = (folder: Deps["folder"], given: Partial<Deps>) =>
  createOtherHqs({
    folder,
    profile: async () => ({ mode: "local" }),
    remoteHqs: { list: async () => [] },
    accountIdOf: async (hqId) => `account:${hqId}`,
    accountHqs: async () => [],
    ...given,
  });

test("an account goes back to the HQ that it used last here, and to a removed one before an empty one", async () => {
  const [old, latest, removed] = [
    hqFolder("Old", 2021),
    hqFolder("Ada", 2024),
    hqFolder("X", 2025),
  ];
  const empty = hqFolder("Empty");
  const own = registered("active", old, latest, empty);
  const accountHqs = async () => [...own, ...registered("revoked", removed)];
  const findBeside = (folder: Deps["folder"], given: Partial<Deps> = {}) =>
    othersBeside(folder, { accountHqs, ...given }).findOwn();

  const bobs = hqFolder("Bob", 2026);
  expect(await findBeside(bobs)).toMatchObject(latest);
  expect(await findBeside(old)).toBeNull();
  // Only whoever has given up an HQ for it wants an empty one.
  const replacing = ({ hqId }: { hqId: string }) => hqFolder("New", undefined, { replaces: hqId });
  expect(await findBeside(replacing(removed))).toBeNull();
  expect(await findBeside(replacing(hqFolder("Cy", 2020)))).toMatchObject(latest);
  expect(await findBeside(bobs, { accountHqs: async () => registered("active", bobs) })).toBeNull();
  const knownById = registered("active", old).map((hq) => ({ ...hq, gatewayId: old.hqId }));
  const clearedKeychain = { accountIdOf: async () => null, accountHqs: async () => knownById };
  expect(await findBeside(bobs, clearedKeychain)).toMatchObject(old);
  const onlyRemoved = { accountHqs: async () => registered("revoked", old, removed) };
  expect(await findBeside(bobs, onlyRemoved)).toMatchObject(removed);
  expect(await findBeside(old, onlyRemoved)).toBeNull();
  // An empty HQ must not take the place of one that nobody could look for.
  await expect(findBeside(bobs, { accountHqs: async () => null })).rejects.toThrow(
    "Could not load",
  );
  const locked = () => Promise.reject(new Error("The keychain is locked."));
  await expect(findBeside(bobs, { accountIdOf: locked })).rejects.toThrow("locked");
});

test("offers every HQ but those of other accounts", async () => {
  const [mine, loose, current] = [
    hqFolder("Mine", 2024),
    hqFolder("Loose", 2022),
    hqFolder("Current", 2026),
  ];
  hqFolder("Bob", 2023);
  const profile = { mode: "relay", managementBaseUrl: "https://hq.example", keysId: "k" } as const;
  const names = async (more: Partial<Deps> = {}) => {
    const others = othersBeside(current, {
      remoteHqs: { list: async () => [profile] },
      accountHqs: async () => registered("active", mine),
      accountIdOf: async (hqId) => (hqId === loose.hqId ? null : `account:${hqId}`),
      ...more,
    });
    return (await others.offered()).map(({ name }) => name);
  };
  expect(await names()).toEqual(["Mine", "Loose", "Existing HQ"]);
  expect(await names({ profile: async () => profile })).toEqual(["Mine", "Loose"]);
  // While nobody can tell whose they are, none is held back.
  const all = ["Mine", "Bob", "Loose", "Existing HQ"];
  expect(await names({ accountHqs: async () => null })).toEqual(all);
  expect(await names({ accountIdOf: () => Promise.reject(new Error("locked")) })).toEqual(all);
});
