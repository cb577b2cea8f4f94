/*
 * Runs the unlock and its account step with a real lock, journal and temporary folder, while the
 * HQ, the account and the phones are mocks. Most tests take a store from `lockedStore`, make one
 * dependency fail, and compare the result with what stays on disk: the journal's phase and the
 * number of stores set aside. The account step is also tested alone, at the end.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { ControlPlaneError } from "../../../lib/failures.ts";
import { createSecretStoreLock, SecretStoreLockedError } from "../secret-store-lock.ts";
import { SecretStoreUnavailableError, SecretStoreWaitError } from "../store-errors.ts";
import { readRecoveryJournal } from "./journal.ts";
import { type ReconnectDeps, reconnectRecoveredHq } from "./reconnect.ts";
import { createSecretStoreRecovery } from "./recovery.ts";
import type { UnlockDeps } from "./unlock.ts";

beforeEach(() => {
  for (const level of ["info", "warn"] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
});

/** A damaged store, and a user who has signed in again. */
function lockedStore() {
  // The store gets a parent folder of its own, since the journal and the stores set aside lie
  // beside it.
  const desktop = mkdtempSync(join(tmpdir(), "recovery-"));
  onTestFinished(() => rmSync(desktop, { recursive: true }));
  const storeDir = join(desktop, "secure-store");
  const createStore = async () => {
    mkdirSync(storeDir, { recursive: true });
    writeFileSync(join(storeDir, "secrets.v1.enc"), "");
  };
  // The function has no `await`, so its work is done when the call returns and the promise can be
  // dropped.
  void createStore();
  const lock = createSecretStoreLock();
  lock.lock("damaged");
  // Must follow the lock: a sign-in from before it doesn't count, as the first case below shows.
  lock.noteFreshSignIn();
  const deps = {
    storeDir,
    lock,
    createStore,
    hqToCheck: vi.fn<UnlockDeps["hqToCheck"]>(async () => "hq"),
    owner: vi.fn<UnlockDeps["owner"]>(async () => "account"),
    hq: { stop: async () => {}, stopped: vi.fn(async () => true), start: vi.fn(async () => {}) },
    reconnect: vi.fn<UnlockDeps["reconnect"]>(async () => "done"),
    noticePhones: vi.fn(async () => {}),
    refreshConnection: async () => {},
    progress: vi.fn<UnlockDeps["progress"]>(),
    sleep: vi.fn(async (_milliseconds: number) => {}),
  };
  return {
    ...deps,
    recovery: createSecretStoreRecovery(deps),
    // The same folder and mocks with a new lock, so what the next launch knows of the unlock comes
    // from the disk.
    relaunch: () => createSecretStoreRecovery({ ...deps, lock: createSecretStoreLock() }),
    phase: async () => (await readRecoveryJournal(storeDir))?.phase,
    // Counts the stores that were moved away, by the mark in their names.
    setAside: () => readdirSync(desktop).filter((name) => name.includes(".unreadable-")).length,
  };
}

type LockedStore = ReturnType<typeof lockedStore>;
const keyMissing = new SecretStoreLockedError("key_missing");

// After the trouble come the step that is reported, the phase left in the journal and the number
// of stores set aside. The first three cases fail before anything is touched. "stop" and "start"
// leave a journal to go on from, with the old store already set aside. A new store that locks
// again is set aside as well, and the user has to sign in anew.
test.each<[string, (store: LockedStore) => unknown, string, string | undefined, number]>([
  [
    "the sign-in is older than the lock",
    ({ lock }) => [lock.unlock(), lock.lock("damaged")],
    "sign-in",
    undefined,
    0,
  ],
  [
    "the account can't be asked",
    ({ owner }) => owner.mockResolvedValue("unknown"),
    "owner",
    undefined,
    0,
  ],
  [
    "the HQ is someone else's",
    ({ owner }) => owner.mockResolvedValue("other-account"),
    "other-account",
    undefined,
    0,
  ],
  ["the old HQ lives on", ({ hq }) => hq.stopped.mockResolvedValue(false), "stop", "stop", 1],
  [
    "the HQ doesn't start",
    ({ hq }) => hq.start.mockRejectedValue(new Error("no")),
    "start",
    "start",
    1,
  ],
  [
    "the new store locks twice",
    ({ hq }) => hq.start.mockRejectedValue(keyMissing),
    "sign-in",
    undefined,
    2,
  ],
])("an unlock fails when %s", async (_case, trouble, step, phase, setAside) => {
  const store = lockedStore();
  // Runs after the set-up, so it replaces the default answers; in the first case it locks again
  // after the noted sign-in.
  trouble(store);
  const result = await store.recovery.recover();
  expect(result).toMatchObject({ ok: false, step });
  expect([await store.phase(), store.setAside()]).toEqual([phase, setAside]);
  // Only a failure that left a journal is shown as a recovery. In the other cases there is nothing
  // to resume, and the status is null.
  expect(await store.recovery.status()).toEqual(
    phase
      ? { reason: "damaged", recovery: { progress: { step, waiting: false }, failure: result } }
      : null,
  );
});

test.each(["stop", "start", "account"])(
  "the next launch finishes an unlock left at %s",
  async (step) => {
    const store = lockedStore();
    // Each of the three lines makes its own step fail once. Later calls fall back to the defaults,
    // so the relaunch can succeed.
    store.hq.stopped.mockResolvedValueOnce(step !== "stop");
    if (step === "start") store.hq.start.mockRejectedValueOnce(new Error("no"));
    if (step === "account") store.reconnect.mockResolvedValueOnce("later");
    await store.recovery.recover();
    expect(await store.phase()).toBe(step);

    const next = store.relaunch();
    const shown = { reason: "damaged", recovery: { progress: { step, waiting: false } } };
    // With only the account step left, there is nothing more to show to the user.
    expect(await next.status()).toEqual(step === "account" ? null : shown);
    // The HQ whose owner was confirmed is known from the journal, before anything has resumed.
    expect(await next.checkedHq()).toEqual({ gatewayId: "hq" });
    await next.resume();
    // Still one: resuming doesn't set the new store aside. The owner, too, is asked once over both
    // launches.
    expect([await store.phase(), store.setAside()]).toEqual([undefined, 1]);
    expect(store.owner).toHaveBeenCalledOnce();
    expect(store.noticePhones).toHaveBeenCalledOnce();
  },
);

test("an account step that came before the sign-in runs again after it", async () => {
  const { recovery, reconnect, phase } = lockedStore();
  // The first try gives "later" and the second the default "done", which removes the journal.
  // Without the second run the phase would stay at "account".
  reconnect.mockResolvedValueOnce("later");
  await Promise.all([recovery.recover(), recovery.afterSignIn()]);
  expect(await phase()).toBeUndefined();
  expect(reconnect).toHaveBeenCalledTimes(2);
});

test("a silent secure storage is waited for, in one run that everybody joins", async () => {
  const { recovery, hq, sleep } = lockedStore();
  const silence = new SecretStoreWaitError(
    new SecretStoreUnavailableError("helper_failed", "no_answer"),
  );
  // Five silent starts, so the sixth succeeds after five waits.
  for (let tries = 0; tries < 5; tries += 1) hq.start.mockRejectedValueOnce(silence);
  let shown: unknown;
  // The first wait is the moment to look at the status, since `waiting` is true only in between.
  sleep.mockImplementationOnce(async () => {
    shown = await recovery.status();
  });
  expect(await Promise.all([recovery.recover(), recovery.recover()])).toEqual([
    { ok: true },
    { ok: true },
  ]);
  // The pauses grow and then stay at a minute. Five in all, although two callers asked, shows that
  // both shared one run.
  expect(sleep.mock.calls.flat()).toEqual([5000, 15_000, 30_000, 60_000, 60_000]);
  expect(shown).toEqual({
    reason: "damaged",
    recovery: { progress: { step: "start", waiting: true } },
  });
});

const refused = (status: number) => ({
  register: () => Promise.reject(new ControlPlaneError("POST /v1/gateways", status, "")),
});

// Each row replaces one dependency of a set with which all goes well. "none" stands where trying
// again can't help, "later" where a sign-in, another account or time may.
test.each<[string, Partial<ReconnectDeps>, string]>([
  ["all goes well", {}, "done"],
  ["the HQ is remote", { local: async () => false }, "none"],
  ["another HQ is active now", { localGatewayId: async () => "other" }, "later"],
  ["nobody is signed in", { accountToken: async () => null }, "later"],
  ["another account is signed in", { listGateways: async () => [] }, "later"],
  [
    "the HQ was removed",
    { listGateways: async () => [{ gatewayId: "hq", status: "revoked" }] },
    "none",
  ],
  ["a phone would have to approve", { register: async (onApproval) => onApproval() }, "none"],
  ["the id is taken", refused(409), "none"],
  ["the sign-in has ended", refused(401), "later"],
  ["the service is down", refused(503), "later"],
  ["the restart fails", { restart: () => Promise.reject(new Error("no")) }, "later"],
])("the account step when %s", async (_case, given, outcome) => {
  const deps: ReconnectDeps = {
    gatewayId: "hq",
    local: async () => true,
    localGatewayId: async () => "hq",
    accountToken: async () => "token",
    listGateways: async () => [{ gatewayId: "hq", status: "active" }],
    register: async () => {},
    restart: async () => {},
  };
  // `given` is spread last so that its entries win over the defaults.
  expect(await reconnectRecoveredHq({ ...deps, ...given })).toBe(outcome);
});
