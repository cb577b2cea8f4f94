import { expect, test, vi } from "vitest";
import { createActiveHq, type LocalHq } from "../hq-connection/active-hq/active-hq.ts";
import type { RemoteGatewaySecrets } from "../hq-connection/active-hq/endpoint.ts";
import { memorySettings } from "../hq-connection/testing/development-hq.ts";
import { createHqChoice, type NextHq } from "./hq-choice.ts";

const hqAt = (name: string): Required<NextHq> => ({
  profile: { mode: "relay", managementBaseUrl: `https://${name}.example` },
  secrets: { managementToken: `${name}-management`, chatToken: `${name}-chat` },
});
const thisComputer: NextHq = { profile: { mode: "local" } };

/** A remote HQ is in use, and nothing can be reached. */
function withOldHq() {
  const settings = memorySettings({
    gatewayConnection: hqAt("old").profile,
    setupCompletedAt: "then",
    hqId: "older",
  });
  let secrets: RemoteGatewaySecrets = hqAt("old").secrets;
  const keychain = {
    getRemoteGatewaySecrets: async () => secrets,
    setRemoteGatewaySecrets: vi.fn(async (next: RemoteGatewaySecrets) => {
      secrets = next;
    }),
  };
  const remoteSecrets = vi.fn(() => keychain.getRemoteGatewaySecrets());
  const local = { running: async () => null } as Partial<LocalHq> as LocalHq;
  const activeHq = createActiveHq({ local, settings, remoteSecrets });
  const refresh = vi.fn(async () => {});
  const drainBackgroundTasks = vi.fn(async () => {});
  const connectionStatus = async () => ({
    profile: await activeHq.profile(),
    hasRemoteSecrets: true,
    health: "unknown" as const,
  });
  const choice = createHqChoice({
    activeHq: { change: activeHq.change, connectionStatus },
    keychain,
    settings,
    drainBackgroundTasks,
    refresh,
  });
  return {
    ...choice,
    activeHq,
    settings,
    keychain,
    remoteSecrets,
    drainBackgroundTasks,
    refresh,
    chooseNew: () => choice.choose(async () => hqAt("new")),
    async pair() {
      const endpoint = await activeHq.endpoint();
      return `${endpoint?.managementToken} to ${endpoint?.managementBaseUrl}`;
    },
  };
}

test("the last choice counts, however long an earlier one takes and however it ends", async () => {
  const { choose, keep, refresh, pair, settings } = withOldHq();
  const slow = Promise.withResolvers<NextHq>();
  const failing = Promise.withResolvers<NextHq>();
  const overtaken = [choose(() => slow.promise), choose(() => failing.promise)];
  expect((await choose(async () => thisComputer))?.profile).toEqual({ mode: "local" });

  slow.resolve(hqAt("slow"));
  failing.reject(new Error("nobody there"));
  expect(await Promise.all(overtaken)).toEqual([null, null]);
  expect((await settings.get()).gatewayConnection).toEqual({ mode: "local" });
  expect(refresh).toHaveBeenCalledOnce();

  await choose(async () => hqAt("old"));
  const takenBack = choose(async () => thisComputer);
  keep();
  expect(await takenBack).toBeNull();
  expect(await pair()).toBe("old-management to https://old.example");
});

test("an HQ that doesn't get ready leaves the old one in use, all the time", async () => {
  const { choose, refresh, pair } = withOldHq();
  const start = Promise.withResolvers<NextHq>();
  const choice = choose(() => start.promise);
  expect(await pair()).toBe("old-management to https://old.example");
  start.reject(new Error("Another program uses port 9300."));
  await expect(choice).rejects.toThrow("port 9300");
  expect(await pair()).toBe("old-management to https://old.example");
  expect(refresh).not.toHaveBeenCalled();
});

test("the old HQ stays until it has heard what was sent to it", async () => {
  const { chooseNew, drainBackgroundTasks, pair } = withOldHq();
  const sent = Promise.withResolvers<void>();
  drainBackgroundTasks.mockReturnValue(sent.promise);
  const choice = chooseNew();
  await vi.waitFor(() => expect(drainBackgroundTasks).toHaveBeenCalled());
  expect(await pair()).toBe("old-management to https://old.example");
  sent.resolve();
  await choice;
  expect(await pair()).toBe("new-management to https://new.example");
});

test("a new HQ on this computer is the one in use, and is set up under an id of its own", async () => {
  const { chooseNewFolder, settings } = withOldHq();
  await chooseNewFolder("0123");
  expect(await settings.get()).toEqual({
    activeHqId: "0123",
    gatewayConnection: { mode: "local", updatedAt: expect.any(String) },
  });
});

test("a read that a switch overtakes, or that begins within it, gets the new HQ as a whole", async () => {
  const { settings, keychain, remoteSecrets, chooseNew, pair } = withOldHq();
  const { set } = settings;
  let within: Promise<string> | undefined;
  vi.spyOn(settings, "set").mockImplementation(async (patch) => {
    within = pair();
    await new Promise(setImmediate);
    await set(patch);
  });
  remoteSecrets.mockImplementationOnce(() => chooseNew().then(keychain.getRemoteGatewaySecrets));

  expect(await pair()).toBe("new-management to https://new.example");
  expect(await within).toBe("new-management to https://new.example");
});

test("what a page asks of the old HQ while the keychain asks the user doesn't go to the new one", async () => {
  const { activeHq, keychain, chooseNew } = withOldHq();
  const answer = Promise.withResolvers<void>();
  keychain.setRemoteGatewaySecrets.mockReturnValueOnce(answer.promise);
  const choice = chooseNew();
  await vi.waitFor(() => expect(keychain.setRemoteGatewaySecrets).toHaveBeenCalled());
  const asked = [activeHq.client(), activeHq.directClient("Connectors")];
  answer.resolve();
  for (const one of asked) await expect(one).rejects.toThrow("Another HQ is in use now.");
  await choice;
  expect((await activeHq.client()).baseUrl).toBe("https://new.example");
});

test("a failed switch leaves the old address with its own tokens, or leaves no address", async () => {
  const { settings, keychain, chooseNew, pair } = withOldHq();
  const { set } = settings;
  vi.spyOn(settings, "set").mockRejectedValueOnce(new Error("disk full"));
  await expect(chooseNew()).rejects.toThrow("disk full");
  expect(await pair()).toBe("old-management to https://old.example");

  vi.mocked(settings.set).mockImplementationOnce(set).mockRejectedValueOnce(new Error("no room"));
  await expect(chooseNew()).rejects.toThrow("no room");
  expect(await pair()).toBe("old-management to https://old.example");

  const { setRemoteGatewaySecrets: store } = keychain;
  const write = store.getMockImplementation();
  store.mockRejectedValue(new Error("locked"));
  await expect(chooseNew()).rejects.toThrow("locked");
  expect(await pair()).toBe("old-management to https://old.example");

  store
    .mockImplementationOnce(async () => {})
    .mockImplementationOnce(async ({ managementToken }) => {
      await write?.({ ...hqAt("old").secrets, managementToken });
      throw new Error("locked");
    });
  await expect(chooseNew()).rejects.toThrow("locked");
  await expect(pair()).rejects.toThrow("missing its management URL");
});

test("a keychain that has locked itself, and isn't opened now, costs nobody the old HQ", async () => {
  const { keychain, chooseNew, pair } = withOldHq();
  // What it held is still known, until something else is written there.
  keychain.setRemoteGatewaySecrets.mockImplementation(async ({ managementToken }) => {
    if (managementToken !== "old-management") {
      keychain.getRemoteGatewaySecrets = () => Promise.reject(new Error("locked"));
    }
    throw new Error("locked");
  });
  await expect(chooseNew()).rejects.toThrow("locked");
  expect(await pair()).toBe("old-management to https://old.example");
});

test("a choice that is taken back while the keychain asks the user leaves the old HQ in use", async () => {
  const { keychain, keep, refresh, chooseNew, pair } = withOldHq();
  const write = keychain.setRemoteGatewaySecrets.getMockImplementation();
  const allowed = Promise.withResolvers<void>();
  keychain.setRemoteGatewaySecrets.mockImplementationOnce(async (secrets) => {
    await allowed.promise;
    await write?.(secrets);
  });
  const choice = chooseNew();
  await expect.poll(() => keychain.setRemoteGatewaySecrets).toHaveBeenCalled();
  keep();
  allowed.resolve();
  expect(await choice).toBeNull();
  expect(await pair()).toBe("old-management to https://old.example");
  expect(refresh).not.toHaveBeenCalled();
});

test("an application that ends while the keychain is written has no address for the new tokens", async () => {
  const { settings, keychain, chooseNew } = withOldHq();
  keychain.setRemoteGatewaySecrets
    .mockReturnValue(new Promise(() => {}))
    .mockImplementationOnce(async () => {});
  void chooseNew();
  await expect.poll(() => keychain.setRemoteGatewaySecrets).toHaveBeenCalledTimes(2);
  expect((await settings.get()).gatewayConnection).toEqual({ mode: "relay" });
});
