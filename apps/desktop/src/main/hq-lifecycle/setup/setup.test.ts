import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { DesktopSettings } from "../../../shared/settings.ts";
import { createSettingsStore } from "../../settings/settings-store.ts";
import { SecretStoreUnavailableError, SecretStoreWaitError } from "../secrets/store-errors.ts";
import { createSetupCompletion } from "./setup-completion.ts";
import { readSetupFacts, type SetupFactProbes } from "./setup-facts.ts";
import { resolveSetupStatus } from "./setup-status.ts";

afterEach(() => void vi.useRealTimers());

const done: DesktopSettings = { setupCompletedAt: "2026-01-01T00:00:00.000Z" };
const elsewhere: DesktopSettings = { ...done, gatewayConnection: { mode: "relay" } };
const port = new Error("listen EADDRINUSE: address already in use 127.0.0.1:4100");
const silence = new SecretStoreWaitError(
  new SecretStoreUnavailableError("helper_failed", "no_answer"),
);

/** A data folder that is the HQ's folder too, with the files of an older version if wanted. */
async function setupWith(given: {
  settings?: DesktopSettings;
  olderVersion?: boolean;
  credentials?: string[];
  blocked?: string;
  failure?: Error;
  /** It was there a moment ago. */
  isSilent?: boolean;
}) {
  const folder = await mkdtemp(join(tmpdir(), "setup-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const settings = createSettingsStore(folder);
  await settings.set(given.settings ?? {});
  if (given.olderVersion) {
    // That it is there counts, not what it says.
    await writeFile(join(folder, "gateway-state.json"), "");
    await writeFile(join(folder, "credentials.enc"), "");
  }
  const start = vi.fn(async () => {
    if (given.failure) throw given.failure;
    return {
      async health() {
        if (given.isSilent) throw new Error("HQ did not answer.");
        return { status: "healthy", startedAt: "" };
      },
      listCredentials: async () => given.credentials ?? [],
      runtimePlugins: async () => ({ providers: [{ id: "anthropic" }], plugins: [] }) as never,
    };
  });
  const status = await resolveSetupStatus({
    recovery: { status: async () => null },
    secretStore: { reason: null },
    gate: { blocked: given.blocked ?? null },
    completion: createSetupCompletion(settings, folder),
    isActive: async () => given.settings?.gatewayConnection?.mode !== "relay",
    hq: start,
  });
  return { status, isStarted: start.mock.calls.length > 0, settings: await settings.get() };
}

test.each([
  ["nothing is set up", {}, { state: "needs-setup" }, false],
  ["all is set up", { settings: done }, { state: "ready" }, true],
  [
    "the HQ can't start",
    { settings: done, failure: port },
    { state: "gateway-failed", error: "Another program uses port 4100 on this Mac." },
    true,
  ],
  [
    "the secure storage is silent",
    { settings: done, failure: silence },
    { state: "waiting-secure-storage" },
    true,
  ],
  [
    "the HQ may not start, and one elsewhere is in use",
    { settings: elsewhere, blocked: "Move your data first." },
    { state: "ready" },
    true,
  ],
  [
    "an HQ elsewhere doesn't answer",
    { settings: elsewhere, isSilent: true },
    { state: "gateway-failed", isRemote: true },
    true,
  ],
  [
    "this computer's HQ ends just now, and comes back by itself",
    { settings: done, isSilent: true },
    { state: "ready" },
    true,
  ],
  [
    "the HQ may not start",
    { settings: done, blocked: "Move your data first." },
    { state: "gateway-failed", error: "Move your data first." },
    false,
  ],
  [
    "an older version never connected a provider",
    { olderVersion: true, credentials: ["channel:news:token", "anthropic-api-key:"] },
    { state: "needs-setup" },
    true,
  ],
])("the status when %s", async (_case, given, status, isStarted) => {
  expect(await setupWith(given)).toMatchObject({ status, isStarted });
});

test("the set-up of an older version counts once it has a provider, and is recorded", async () => {
  const older = await setupWith({ olderVersion: true, credentials: ["anthropic-api-key:default"] });
  expect(older.status).toEqual({ state: "ready" });
  expect(older.settings.setupCompletedAt).toEqual(expect.any(String));
});

test("a set-up that ends on a full disk is recorded once there is space", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockReturnValue();
  const settings = createSettingsStore("/nowhere");
  const set = vi.spyOn(settings, "set").mockRejectedValueOnce(new Error("ENOSPC"));
  await createSetupCompletion(settings, "/nowhere").mark();
  set.mockResolvedValue();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(set).toHaveBeenCalledTimes(2);
});

const phone = { id: "1", label: "Phone", clientKind: "mobile", status: "active" };

const probes = (given: Partial<SetupFactProbes> = {}): SetupFactProbes => ({
  isSignedIn: async () => true,
  isRegistered: async () => true,
  readMeta: async () => ({}),
  hasCredential: async () => false,
  findInAccount: async () => ({ devices: [phone] }),
  isCompleted: async () => false,
  hasTray: () => true,
  ...given,
});

const notListed: Partial<SetupFactProbes> = { findInAccount: async () => undefined };

test.each([
  ["listed", {}, { hqEnrolled: true, phonePaired: true, otherAccountHq: false }],
  [
    "listed with a phone that was removed",
    { findInAccount: async () => ({ devices: [{ ...phone, status: "revoked" }] }) },
    { hqEnrolled: true, phonePaired: false, otherAccountHq: false },
  ],
  ["not listed", notListed, { hqEnrolled: false, phonePaired: false, otherAccountHq: true }],
  [
    "not listed, since it was reset",
    { ...notListed, isRegistered: async () => false, readMeta: async () => ({ ownedAs: "id" }) },
    { hqEnrolled: false, otherAccountHq: true },
  ],
  [
    "in an account that can't be read",
    { findInAccount: async () => Promise.reject(new Error("offline")) },
    { hqEnrolled: false, phonePaired: false, otherAccountHq: false, isOwnerUnknown: true },
  ],
])("the facts of an HQ that is %s", async (_case, given, facts) => {
  expect(await readSetupFacts(probes(given))).toMatchObject(facts);
});

test("no probe holds up the facts for more than 3 s", async () => {
  vi.useFakeTimers();
  const never = () => new Promise<never>(() => undefined);
  const facts = readSetupFacts(probes({ findInAccount: never, isSignedIn: never }));
  await vi.advanceTimersByTimeAsync(3000);
  expect(await facts).toMatchObject({ signedIn: false, hqEnrolled: false, otherAccountHq: false });
});
