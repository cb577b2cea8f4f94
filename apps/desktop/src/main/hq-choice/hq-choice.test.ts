import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import { createActiveHq, type LocalHq } from "../hq-connection/active-hq/active-hq.ts";
import type { RemoteGatewaySecrets } from "../hq-connection/active-hq/endpoint.ts";
import { memorySettings } from "../hq-connection/testing/development-hq.ts";
import { createHqChoice, type HqChoice } from "./hq-choice.ts";
import type { RemoteHq } from "./relay-input.ts";
import { createRemoteHqs } from "./remote-hqs.ts";

const hqAt = (name: string): RemoteHq => ({
  profile: { mode: "relay", managementBaseUrl: `https://${name}.example` },
  secrets: { managementToken: `${name}-management`, chatToken: `${name}-chat` },
});
const thisComputer: GatewayConnectionProfile = { mode: "local" };

function keptHqs() {
  const folder = mkdtempSync(join(tmpdir(), "orvanta-remote-hqs-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const held = new Map<string, RemoteGatewaySecrets>();
  const keychain = {
    getRemoteGatewaySecrets: vi.fn(async (keysId: string) => held.get(keysId)),
    setRemoteGatewaySecrets: vi.fn(async (keysId: string, secrets: RemoteGatewaySecrets) => {
      held.set(keysId, secrets);
    }),
  };
  return { ...createRemoteHqs({ folder, keychain }), folder, keychain };
}

/** A remote HQ is in use, and nothing can be reached. */
async function withOldHq() {
  const remoteHqs = keptHqs();
  const settings = memorySettings({
    gatewayConnection: await remoteHqs.keep(hqAt("old")),
    setupCompletedAt: "then",
    hqId: "older",
  });
  const local = { ports: async () => null } as Partial<LocalHq> as LocalHq;
  const remoteSecrets = vi.fn(remoteHqs.secrets);
  const activeHq = createActiveHq({ local, settings, remoteSecrets });
  const refresh = vi.fn(async () => {});
  const drainBackgroundTasks = vi.fn(async () => {});
  const connectionStatus = async () => ({
    profile: await activeHq.profile(),
    hasRemoteSecrets: true,
    health: "unknown" as const,
  });
  const choice = createHqChoice({
    activeHq: { ...activeHq, connectionStatus },
    settings,
    remoteHqs,
    drainBackgroundTasks,
    refresh,
  });
  const chooseAt = (name: string) => choice.choose(() => remoteHqs.keep(hqAt(name)));
  const pair = async () => {
    const endpoint = await activeHq.endpoint();
    return `${endpoint?.managementToken} to ${endpoint?.managementBaseUrl}`;
  };
  const given = { remoteHqs, settings, remoteSecrets, activeHq, refresh, drainBackgroundTasks };
  return { ...given, choice, chooseAt, pair };
}

const OLD = "old-management to https://old.example";
const NEW = "new-management to https://new.example";

test("the last choice counts, however long an earlier one takes and however it ends", async () => {
  const { choice, chooseAt, remoteHqs, refresh, pair, settings } = await withOldHq();
  const slow = Promise.withResolvers<GatewayConnectionProfile>();
  const failing = Promise.withResolvers<GatewayConnectionProfile>();
  const overtaken = [choice.choose(() => slow.promise), choice.choose(() => failing.promise)];
  expect((await choice.choose(async () => thisComputer))?.profile).toEqual({ mode: "local" });

  slow.resolve(await remoteHqs.keep(hqAt("slow")));
  failing.reject(new Error("nobody there"));
  expect(await Promise.all(overtaken)).toEqual([null, null]);
  expect((await settings.get()).gatewayConnection).toEqual({ mode: "local" });
  expect(refresh).toHaveBeenCalledOnce();

  await chooseAt("old");
  const takenBack = choice.choose(async () => thisComputer);
  choice.stay();
  expect(await takenBack).toBeNull();
  expect(await pair()).toBe(OLD);
});

test("an HQ that doesn't get ready leaves the old one in use, all the time", async () => {
  const { choice, refresh, pair } = await withOldHq();
  const start = Promise.withResolvers<GatewayConnectionProfile>();
  const choosing = choice.choose(() => start.promise);
  expect(await pair()).toBe(OLD);
  start.reject(new Error("Another program uses port 9300."));
  await expect(choosing).rejects.toThrow("port 9300");
  expect(await pair()).toBe(OLD);
  expect(refresh).not.toHaveBeenCalled();
});

test("the old HQ stays until it has heard what was sent to it", async () => {
  const { chooseAt, drainBackgroundTasks, pair } = await withOldHq();
  const sent = Promise.withResolvers<void>();
  drainBackgroundTasks.mockReturnValue(sent.promise);
  const choosing = chooseAt("new");
  await vi.waitFor(() => expect(drainBackgroundTasks).toHaveBeenCalled());
  expect(await pair()).toBe(OLD);
  sent.resolve();
  await choosing;
  expect(await pair()).toBe(NEW);
});

test.each([true, false])(
  "another HQ on this computer is the one in use; its set-up is done: %s",
  async (isSetUp) => {
    const { choice, settings } = await withOldHq();
    await choice.chooseFolder("0123", { isSetUp });
    expect(await settings.get()).toEqual({
      activeHqId: "0123",
      gatewayConnection: { mode: "local", updatedAt: expect.any(String) },
      ...(isSetUp && { setupCompletedAt: expect.any(String) }),
    });
  },
);

test("what a switch overtakes gets the new HQ as a whole, and a page's request neither", async () => {
  const { activeHq, remoteHqs, remoteSecrets, chooseAt, pair } = await withOldHq();
  const switchMeanwhile = (place: string) =>
    remoteSecrets.mockImplementationOnce(async (old) => {
      await chooseAt(place);
      return remoteHqs.secrets(old);
    });
  switchMeanwhile("new");
  expect(await pair()).toBe(NEW);
  // What a page asks of one HQ doesn't go to the next one.
  switchMeanwhile("other");
  await expect(activeHq.client()).rejects.toThrow("You changed to another HQ");
});

test("a full disk or a locked keychain costs nobody the old HQ", async () => {
  const { settings, remoteHqs, chooseAt, pair } = await withOldHq();
  vi.spyOn(settings, "set").mockRejectedValueOnce(new Error("disk full"));
  await expect(chooseAt("new")).rejects.toThrow("disk full");
  expect(await pair()).toBe(OLD);
  remoteHqs.keychain.setRemoteGatewaySecrets.mockRejectedValueOnce(new Error("locked"));
  await expect(chooseAt("other")).rejects.toThrow("locked");
  expect(await pair()).toBe(OLD);
  expect(await remoteHqs.list()).toHaveLength(2);
});

test("an HQ that was left is found again, with its own tokens", async () => {
  const { list, keep, secrets, folder } = keptHqs();
  expect(await list()).toEqual([]);
  const dated = (name: string, updatedAt: string): RemoteHq => {
    const { profile, secrets } = hqAt(name);
    return { profile: { ...profile, updatedAt }, secrets };
  };
  await keep(dated("ada", "2026-01-01"));
  await keep(dated("bo", "2026-01-02"));
  await keep(dated("ada", "2026-01-03"));
  writeFileSync(join(folder, "torn.json"), '{"mode"');
  const found = await list();
  const addresses = found.map(({ managementBaseUrl }) => managementBaseUrl);
  expect(addresses).toEqual(["https://ada.example", "https://bo.example"]);
  expect(await Promise.all(found.map(secrets))).toEqual([hqAt("ada").secrets, hqAt("bo").secrets]);
});

test("no keychain is asked for the tokens of other HQs before there are any", async () => {
  const { secrets, keychain } = keptHqs();
  expect(await secrets(thisComputer)).toBeUndefined();
  expect(keychain.getRemoteGatewaySecrets).not.toHaveBeenCalled();
});

test.each([
  ["one elsewhere", (choice: HqChoice) => choice.choose(async () => hqAt("new").profile)],
  ["one on this computer", (choice: HqChoice) => choice.chooseFolder("0123", { isSetUp: true })],
])(
  "an older version's HQ, the only one it had room for, is found again after %s",
  async (_, leave) => {
    const { choice, settings, remoteHqs } = await withOldHq();
    const { profile, secrets } = hqAt("only");
    await remoteHqs.keychain.setRemoteGatewaySecrets("", secrets);
    await settings.set({ gatewayConnection: profile });
    await leave(choice);
    const kept = (await remoteHqs.list()).find(
      ({ managementBaseUrl }) => managementBaseUrl === profile.managementBaseUrl,
    );
    expect(kept && (await remoteHqs.secrets(kept))).toEqual(secrets);
  },
);
