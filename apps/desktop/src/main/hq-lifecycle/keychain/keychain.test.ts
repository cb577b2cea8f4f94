/*
 * Exercises the keychain modules in two ways. The first group runs stores against a real keychain
 * session, and on Linux it freezes, locks and kills the process behind it to see what pending and
 * later reads answer. The second group uses fake timers and stub entries to check the queue behind
 * an unanswered call and the growing waits of the retry. The last tests cover the service's name
 * and the macOS probe with a stubbed command.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { ownBusName } from "../../../../../../tools/system/bus-name.ts";
import {
  keychainProcess,
  lockKeychain,
  startKeyringSession,
} from "../../../../../../tools/system/keyring-session.ts";
import { KeychainTimeoutError } from "../../lib/failures.ts";
import { resolveKeychainService } from "./accounts.ts";
import { keychainItemExists } from "./item-probe.ts";
import { createKeychainCalls } from "./keychain-calls.ts";
import { type EntryFactory, nativeEntryFactory } from "./keychain-entry.ts";
import { createKeychainRetry } from "./keychain-retry.ts";
import { createDefaultKeychainStore } from "./keychain-store.ts";

/** Only there the keychain is one of its own, which can be frozen and ended. */
const testOnLinux = test.runIf(process.platform === "linux");

/** Every client of the session's bus gets the next number. */
function clientsSoFar(): number {
  // The reply is addressed to the asking client's own bus name: `:1.42` yields 42. Asking is
  // itself a new client, so it uses up a number too.
  const question = ["--dest=org.freedesktop.DBus", "/", "org.freedesktop.DBus.GetId"];
  const answer = execFileSync("dbus-send", ["--session", "--print-reply", ...question]);
  return Number(/destination=:1\.(\d+)/.exec(`${answer}`)?.[1]);
}

describe("in the system's keychain", () => {
  let stopSession: () => Promise<void>;
  let dir: string;
  let service: string;
  beforeAll(async () => {
    stopSession = await startKeyringSession();
  });
  afterAll(() => stopSession());
  beforeEach(() => {
    dir = mkdtempSync(join(tmpdir(), "orvanta-keychain-"));
    // All tests of this group share one keychain session; a random service keeps their accounts
    // apart.
    service = `orvanta-test-${randomUUID()}`;
  });
  afterEach(() => rmSync(dir, { recursive: true }));

  // Each call gives a store that remembers nothing yet, so its first read of an account has to ask
  // the keychain.
  const open = (entryFactory: EntryFactory = nativeEntryFactory) =>
    createDefaultKeychainStore({ service, entryFactory, migrationOwnerDir: join(dir, "owners") });

  test("each HQ has its own bearers, and a missing one is none", async () => {
    const store = open();
    await store.setGatewayToken("a", "ä-bearer");
    // `store` would answer from memory; a new one shows that the text, umlaut included, reached
    // the keychain.
    expect(await open().getGatewayToken("a")).toBe("ä-bearer");
    expect(await store.getGatewayToken("b")).toBeNull();
    expect(await store.getChatToken("a")).toBeNull();
  });

  testOnLinux("a frozen keychain is waited for, and holds up nothing else", async () => {
    const store = open();
    await store.setGatewayToken("a", "bearer");
    const impatient = createDefaultKeychainStore({ service, timeoutMs: 500 });
    // Fills this store's memory while the keychain still answers, for the read after the failed
    // write below.
    await impatient.getGatewayToken("a");
    const daemon = keychainProcess();
    process.kill(daemon, "SIGSTOP");
    const reads = Promise.all([open().getGatewayToken("a"), store.getChatToken("never read")]);
    let longestPause = 0;
    // Samples the event loop for about 4.5 s: a call that blocked the main thread would stretch
    // one of these 100 ms sleeps.
    for (let step = 0; step < 45; step += 1) {
      const before = performance.now();
      await sleep(100);
      longestPause = Math.max(longestPause, performance.now() - before);
    }
    // Whoever has had it needn't ask again, also after the same was written in vain.
    await expect(impatient.setGatewayToken("a", "bearer")).rejects.toThrow("did not answer");
    // Memory answers before the call would queue, so this doesn't wait behind the write that is
    // still unanswered.
    expect(await impatient.getGatewayToken("a")).toBe("bearer");
    // About 5 s have passed since the two reads began, well within their default limit of 15 s.
    process.kill(daemon, "SIGCONT");
    expect(await reads).toEqual(["bearer", null]);
    // One unanswered call lasts two seconds.
    expect(longestPause).toBeLessThan(1900);
  });

  testOnLinux(
    "polls share one connection, which is made anew for a keychain that crashed",
    async () => {
      const store = open();
      await store.setGatewayToken("a", "bearer");
      await store.getGatewayToken("b");
      const before = clientsSoFar();
      // Nothing is stored for "b", and an absent secret isn't remembered, so each of these polls
      // really asks the keychain.
      for (let poll = 0; poll < 10; poll += 1) await store.getGatewayToken("b");
      // After a slow answer another one looks whether the keychain is still there.
      expect(clientsSoFar()).toBeLessThan(before + 10);

      const crashed = keychainProcess();
      process.kill(crashed, "SIGKILL");
      // The check is repeated for up to 10 s, until another process has taken the place of the
      // killed one.
      await vi.waitFor(() => expect(keychainProcess()).not.toBe(crashed), 10_000);
      expect(await open().getGatewayToken("a")).toBe("bearer");
      expect(await store.getGatewayToken("b")).toBeNull();
    },
  );

  testOnLinux("what is asked of a keychain that crashes, the next one answers", async () => {
    await open().setGatewayToken("a", "bearer");
    const daemon = keychainProcess();
    // Frozen first, so that neither read can get its answer before the process is killed.
    process.kill(daemon, "SIGSTOP");
    const reads = Promise.all([open().getGatewayToken("a"), open().getChatToken("never read")]);
    await sleep(200);
    process.kill(daemon, "SIGKILL");
    expect(await reads).toEqual(["bearer", null]);
  });

  testOnLinux("a keychain that ends while it asks the user gives way to the next one", async () => {
    await open().setGatewayToken("a", "bearer");
    const address = process.env.DBUS_SESSION_BUS_ADDRESS ?? "";
    // Whoever holds this name is asked to unlock the keychain. The test takes it and stays silent,
    // so the read below remains open.
    const closeQuestion = await ownBusName(address, "org.gnome.keyring.SystemPrompter");
    lockKeychain(address);
    const read = open().getGatewayToken("a");
    // Gives the read time to reach the question before the process behind it ends.
    await sleep(2000);
    process.kill(keychainProcess(), "SIGKILL");
    // It waits in the thread that hangs, and began too late to see that keychain's process.
    const later = open().getChatToken("never read");
    expect(await Promise.all([read, later])).toEqual(["bearer", null]);
    closeQuestion();
  });

  testOnLinux("a key that was stored is only lost once the keychain is open", async () => {
    const address = process.env.DBUS_SESSION_BUS_ADDRESS ?? "";
    // Whoever asks the user, and gets no answer.
    const closeQuestion = await ownBusName(address, "org.gnome.keyring.SystemPrompter");
    lockKeychain(address);
    const impatient = createDefaultKeychainStore({ service, timeoutMs: 3000 });
    // Nothing was stored under this test's service. Without the flag a locked keychain may say so
    // at once; with `wasStored` the read has to wait for the unlocking, and here it runs into the
    // limit of 3 s.
    expect(await impatient.getGatewayToken("a")).toBeNull();
    await expect(impatient.getGatewayToken("a", true)).rejects.toThrow("did not answer");
    closeQuestion();
    process.kill(keychainProcess(), "SIGKILL");
    // Now the search is possible, so null is a real answer in spite of the flag.
    expect(await open().getGatewayToken("a", true)).toBeNull();
  });

  testOnLinux("nobody has to unlock a keychain for a process that ends", async () => {
    await open().setGatewayToken("a", "bearer");
    const address = process.env.DBUS_SESSION_BUS_ADDRESS ?? "";
    // Whoever asks the user, and gets no answer.
    const closeQuestion = await ownBusName(address, "org.gnome.keyring.SystemPrompter");
    lockKeychain(address);
    // The read is deliberately not awaited: the child asks, and leaves after one second with the
    // question still open. With `-e` there is no script path in `argv`, so `slice(1)` yields the
    // service and the account.
    const script = `
      const { secretServiceEntry } = await import(${JSON.stringify(join(import.meta.dirname, "secret-service.ts"))});
      secretServiceEntry(...process.argv.slice(1)).getPassword(AbortSignal.timeout(60_000));
      setTimeout(() => process.exit(), 1000);`;
    const began = performance.now();
    spawnSync(process.execPath, ["-e", script, service, "gateway-management-token:a"]);
    // The bound lies between the child's exit at 1 s and its read's own limit at 60 s, so an exit
    // that waited for the read would exceed it.
    expect(performance.now() - began).toBeLessThan(10_000);

    closeQuestion();
    process.kill(keychainProcess(), "SIGKILL");
    expect(await open().getGatewayToken("a")).toBe("bearer");
  });

  test("an issued identity is whole or absent", async () => {
    const issued = { gatewayId: "g", subdomain: "g.relay.test", host: "relay.test" };
    const store = open();
    await store.setIssuedGateway("a", { ...issued, dialToken: "dial" });
    expect(await store.getIssuedGateway("a")).toEqual({ ...issued, dialToken: "dial" });
    // Without a dial token an empty text is written over "dial", which then reads as absent.
    await store.setIssuedGateway("a", issued);
    expect(await store.getIssuedGateway("a")).toEqual(issued);
    await store.clearIssuedGateway("a");
    expect(await store.getIssuedGateway("a")).toBeNull();

    // Counts over all accounts, since each account gets an entry of its own from the factory.
    let writes = 0;
    const interrupted = open((...name) => ({
      ...nativeEntryFactory(...name),
      async setPassword(text, signal) {
        writes += 1;
        // The fourth write is that of the gateway id, after dial token, host and subdomain.
        if (writes === 4) throw new Error("the computer went off");
        await nativeEntryFactory(...name).setPassword(text, signal);
      },
    }));
    await expect(interrupted.setIssuedGateway("a", issued)).rejects.toThrow("went off");
    // The clearing above left `store` with nothing in memory, so it finds host and subdomain in
    // the keychain but no id, and answers null.
    expect(await store.getIssuedGateway("a")).toBeNull();
  });

  test("a remote HQ needs both of its tokens, which are its own", async () => {
    const store = open();
    await store.setRemoteGatewaySecrets("a", { managementToken: "m", chatToken: "" });
    // The empty chat token was stored, but reads as missing, and one missing token voids the pair.
    expect(await store.getRemoteGatewaySecrets("a")).toBeUndefined();
    await store.setRemoteGatewaySecrets("a", { managementToken: "m", chatToken: "c" });
    const secrets = { managementToken: "m", chatToken: "c" };
    // The relay credential was written as an empty text and is left out of the result.
    expect(await store.getRemoteGatewaySecrets("a")).toEqual(secrets);
    expect(await store.getRemoteGatewaySecrets("b")).toBeUndefined();
  });

  test("of two HQs exactly one takes over the bearers of an older version", async () => {
    const store = open();
    await store.setGatewayToken("", "old-management");
    await store.setChatToken("", "old-chat");
    // Both HQs already have a chat token, so the old one must be dropped rather than overwrite the
    // winner's. Only the management token can move.
    await store.setChatToken("a", "own");
    await store.setChatToken("b", "own");
    // Two separate stores race for the same owner record, which lies in the folder they share.
    const moved = await Promise.all([
      open().migrateLegacyBearers("a"),
      open().migrateLegacyBearers("b"),
    ]);
    expect(moved.toSorted()).toEqual([false, true]);
    const [winner, other] = moved[0] ? ["a", "b"] : ["b", "a"];
    expect(await store.getGatewayToken(winner)).toBe("old-management");
    expect(await store.getChatToken(winner)).toBe("own");
    expect(await store.getGatewayToken(other)).toBeNull();
    // `store` wrote the old token itself and would still answer it from memory, so a new store has
    // to look.
    expect(await open().getGatewayToken("")).toBeNull();
    const { mode, mtimeMs } = statSync(join(dir, "owners"));
    // `mode` also carries the type of the file; the mask leaves the permissions.
    expect(mode & 0o777).toBe(0o700);

    await store.setGatewayToken("", "left again");
    // The owner record still names the winner, so the other HQ gets nothing even though a legacy
    // bearer is there again.
    expect(await open().migrateLegacyBearers(other)).toBe(false);
    // A write that isn't needed would fail on a full disk.
    expect(statSync(join(dir, "owners")).mtimeMs).toBe(mtimeMs);
    expect(await store.getGatewayToken("")).toBe("left again");
    await store.setGatewayToken("", "");
  });
});

describe("a keychain that doesn't answer", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  test("holds back later calls until its own call has ended", async () => {
    const first = Promise.withResolvers<string>();
    const asked: string[] = [];
    const { read } = createKeychainCalls({
      service: "s",
      timeoutMs: 15_000,
      entryFactory: (_service, account) => ({
        getPassword: async () => {
          asked.push(account);
          // Only "first" hangs; any other account answers with its own name.
          return account === "first" ? first.promise : account;
        },
        setPassword: async () => undefined,
        deletePassword: async () => undefined,
      }),
    });
    // The handler is attached before the clock moves, so the rejection is never unhandled.
    const failure = read("first").catch((error: Error) => error);
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await failure).toEqual(new KeychainTimeoutError("first", 15_000));
    expect(String(await failure)).toContain('did not answer for "first" within 15 s');

    // "second" starts now and "third" 10 s later. After 15 s "second" gives up, still queued
    // behind "first", while "third" has 10 s left and gets through once "first" ends.
    const tooLate = read("second").catch((error: Error) => error);
    await vi.advanceTimersByTimeAsync(10_000);
    const third = read("third");
    await vi.advanceTimersByTimeAsync(5000);
    expect(await tooLate).toBeInstanceOf(KeychainTimeoutError);
    first.resolve("at last");
    expect(await third).toBe("third");
    // "second" ran out of time in the queue, so its entry was never asked.
    expect(asked).toEqual(["first", "third"]);
  });

  test("is tried again after growing waits until it answers", async () => {
    let waiting = true;
    const start = vi.fn(async () => waiting);
    const onEnd = vi.fn();
    const retry = createKeychainRetry({ start, onEnd });
    retry.arm();
    // Arming twice changes nothing: the second call returns at once.
    retry.arm();
    // There are five delays; the sixth attempt stays at the last one, hence 300 twice.
    for (const seconds of [30, 60, 120, 240, 300, 300]) {
      start.mockClear();
      // One millisecond short of the delay nothing may have started yet.
      await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
      expect(start).not.toHaveBeenCalled();
      await vi.advanceTimersByTimeAsync(1);
      expect(start).toHaveBeenCalledOnce();
    }
    waiting = false;
    // The attempt cancels the pending 300 s timer before it starts the HQ, and success leaves none
    // behind.
    await retry.poke();
    expect(onEnd).toHaveBeenCalledOnce();
    expect(vi.getTimerCount()).toBe(0);

    retry.arm();
    // A failure other than a timeout ends the retry, although `waiting` would ask for another
    // round.
    start.mockRejectedValueOnce(new Error("port taken"));
    waiting = true;
    await retry.poke();
    expect(vi.getTimerCount()).toBe(0);
  });
});

test("the service's name", () => {
  expect(resolveKeychainService({ KM_KEYCHAIN_SERVICE: " mine " })).toBe("mine");
  // A blank name counts as unset and gives way to the default.
  expect(resolveKeychainService({ KM_KEYCHAIN_SERVICE: " " })).toBe("zelk-kelmora");
  expect(() => resolveKeychainService({ KM_KEYCHAIN_SERVICE: "a b" })).toThrow("only letters");
});

test("macOS is asked for an item without reading it", async () => {
  const run = vi.fn(async (_command: string, _args: readonly string[]) => "");
  const mac = { platform: "darwin", service: () => "s", run } as const;
  expect(await keychainItemExists("account", mac)).toBe(true);
  expect(run).toHaveBeenCalledWith(
    "security",
    ["find-generic-password", "-s", "s", "-a", "account"],
    { timeout: 3000 },
  );
  // Code 44 is the command's way to say that there is no such item, so it becomes false.
  run.mockRejectedValueOnce(Object.assign(new Error(), { code: 44 }));
  expect(await keychainItemExists(undefined, mac)).toBe(false);
  // Any other failure leaves the question open and is passed on, so that it isn't mistaken for an
  // absent item.
  run.mockRejectedValueOnce(Object.assign(new Error("stuck"), { code: 1 }));
  await expect(keychainItemExists(undefined, mac)).rejects.toThrow("stuck");
  run.mockClear();
  // A leading dash could be read as an option of the command, so such an account is turned down
  // before anything runs.
  expect(await keychainItemExists("-delete", mac)).toBe(false);
  expect(await keychainItemExists("account", { ...mac, platform: "linux" })).toBe(false);
  expect(run).not.toHaveBeenCalled();
});
