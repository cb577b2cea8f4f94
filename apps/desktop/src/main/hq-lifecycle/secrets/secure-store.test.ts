/*
 * Runs the secret store against a throwaway folder tree, from the choice of its mode to the bytes
 * on the disk. dataHome lays out the files, and its launch reads them, chooses a mode and builds a
 * store with a lock of its own. A second launch on the same home therefore acts as a restart: only
 * what reached the disk carries over. Most tests write with one launch, change the files, and see
 * what the next one makes of them. The last ones try the enclave gate and the hold file.
 */
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { DesktopSettings } from "../../../shared/settings.ts";
import { isKeychainTimeout } from "../../lib/failures.ts";
import { softwareEnclave } from "../../testing/software-enclave.ts";
import { buildStore } from "./build-store.ts";
import { STATIC_PEER } from "./sealed/curve.ts";
import { createEnclaveGate } from "./sealed/enclave-gate.ts";
import { createEnclaveHolder, type EnclaveAddon } from "./sealed/enclave-holder.ts";
import { createSecretStoreLock } from "./secret-store-lock.ts";
import { isSecretStoreWait } from "./store-errors.ts";
import { readSecretStoreFacts } from "./store-facts.ts";
import { chooseSecretStoreMode } from "./store-mode.ts";

beforeEach(() => {
  for (const level of ["info", "warn"] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

const HQ = "11111111-1111-4111-8111-111111111111";
const SEALED = "desktop/secure-store/secrets.v1.enc";
const KEY = "desktop/secure-store/enclave-key.json";
const PRIVATE = "desktop/secure-store/file-secrets.json";
const MARKER = "desktop/secure-store-marker.json";
const JOURNAL = "desktop/secure-store-recovery.json";
const HQ_DATA = `${HQ}/ports.json`;

/**
 * Rejects each call, which counts as no answer and not as a missing enclave. So the store has to
 * wait, and must not fall back to a file in the clear.
 */
const silent: EnclaveAddon = { call: () => Promise.reject(new Error("down")), terminate() {} };

interface Launch {
  /**
   * Left out, it means a software enclave; "missing" passes no addon at all.
   */
  readonly enclave?: "missing" | EnclaveAddon;
  readonly enclaveSwitch?: boolean;
  readonly settings?: DesktopSettings;
}

function dataHome(files: Record<string, string> = {}) {
  const hqHome = fs.mkdtempSync(join(tmpdir(), "secrets-"));
  onTestFinished(() => fs.rmSync(hqHome, { recursive: true }));
  const at = (name: string) => join(hqHome, name);
  const put = (name: string, content: string | Buffer = "") => {
    fs.mkdirSync(join(at(name), ".."), { recursive: true });
    fs.writeFileSync(at(name), content);
  };
  for (const [name, text] of Object.entries(files)) put(name, text);

  async function launch(given: Launch = {}) {
    // The software enclave keeps its keys inside this home, so a later launch finds them again,
    // and a test can remove or replace them.
    const { enclave = softwareEnclave(at("enclave")), enclaveSwitch = true, settings = {} } = given;
    const storeDir = at("desktop/secure-store");
    const migrationOwnerDir = at("owners");
    const choice = await chooseSecretStoreMode(
      {
        kind: "test",
        enclaveSwitch,
        today: { kind: "file", file: at("test/secrets.json"), migrationOwnerDir },
        ...(enclave === "missing" ? {} : { enclaveAddon: enclave }),
      },
      {
        storeDir,
        migrationOwnerDir,
        // Read anew on each call, so a store that is already built sees a journal or a deletion
        // that came after its launch.
        facts: () => readSecretStoreFacts({ storeDir, hqHome, settings }),
        holder: createEnclaveHolder,
      },
    );
    // Starts unlocked even when choice.lock has a reason, so the store has to find the trouble
    // itself on its first use.
    const lock = createSecretStoreLock();
    return { choice, lock, ...buildStore(choice.mode, lock) };
  }
  return { at, put, launch, read: (name: string) => fs.readFileSync(at(name)) };
}

type DataHome = ReturnType<typeof dataHome>;

/**
 * Only the phase and the version vary. A journal of version 1 is treated as if there were none.
 */
const journal = (phase: string, version = 2) => ({
  [JOURNAL]: JSON.stringify({
    version,
    startedAt: "",
    phase,
    reason: "key_missing",
    gatewayId: null,
  }),
});
const off = { enclaveSwitch: false };
/**
 * An HQ that isn't local counts as HQ data, so this can lock a store with no HQ folder on the
 * disk.
 */
const remote = { settings: { gatewayConnection: { mode: "relay" } } } as const;

// Each row gives the files, the launch, the expected mode and the expected lock. With HQ data, a
// marker and no store, storeAccess answers "store_missing"; without the marker the same files give
// "setup_incomplete". A folder with hq.json alone holds no data, so that profile still counts as
// new.
test.each<[string, Record<string, string>, Launch, string, string?]>([
  ["nothing asks for the secure store", {}, off, "file"],
  ["a sealed store is there", { [SEALED]: "" }, off, "enclave"],
  ["an unlock is to stop the HQ", journal("stop"), off, "enclave", "key_missing"],
  ["an unlock is to start the HQ", { ...journal("start"), [HQ_DATA]: "" }, off, "enclave"],
  ["the journal is of another version", journal("stop", 1), off, "file"],
  ["the profile is new", { [`${HQ}/hq.json`]: "", [MARKER]: "" }, {}, "enclave"],
  ["the store is gone", { [HQ_DATA]: "", [MARKER]: "" }, {}, "enclave", "store_missing"],
  ["only its key is left", { [KEY]: "", [MARKER]: "" }, remote, "enclave", "store_missing"],
  ["an HQ never had one", { [HQ_DATA]: "" }, {}, "enclave", "setup_incomplete"],
  ["an HQ never had one, nor an enclave", { [HQ_DATA]: "" }, { enclave: "missing" }, "file"],
  ["the enclave is silent", {}, { enclave: silent }, "enclave"],
])("the mode when %s", async (_case, files, launch, kind, lock = undefined) => {
  const { choice } = await dataHome(files).launch(launch);
  expect([choice.mode.kind, choice.lock]).toEqual([kind, lock]);
});

test.each<[string, Launch, string]>([
  ["sealed file", {}, SEALED],
  ["private file", { enclave: "missing" }, PRIVATE],
  ["test file", off, "test/secrets.json"],
])("the %s keeps writes that overlap, for its owner alone", async (_case, launch, file) => {
  const home = dataHome();
  const { keychain } = await home.launch(launch);
  expect(await keychain.getGatewayToken(HQ)).toBeNull();
  // Reading an empty store must leave no trace, or the next launch would take the profile for one
  // that has a store.
  expect(fs.readdirSync(home.at(""))).toEqual([]);
  // All secrets share one file, so a write that loaded it before another had saved would drop that
  // other secret.
  await Promise.all([
    keychain.setGatewayToken(HQ, "first secret"),
    keychain.setChatToken(HQ, "second secret"),
    keychain.setIssuedGateway(HQ, { gatewayId: "g", subdomain: "s", host: "h" }),
  ]);
  await keychain.clearIssuedGateway(HQ);

  // A new launch, so the values must come from the disk and not from memory.
  const next = (await home.launch(launch)).keychain;
  expect(await next.getGatewayToken(HQ)).toBe("first secret");
  expect(await next.getChatToken(HQ)).toBe("second secret");
  expect(await next.getIssuedGateway(HQ)).toBeNull();
  // The mask drops the file type bits. The second path is the file's folder, which needs the
  // execute bit for its owner: 600 and 700.
  const modes = [file, `${file}/..`].map((name) => fs.statSync(home.at(name)).mode & 0o777);
  expect(modes).toEqual([0o600, 0o700]);
  expect(home.read(file).includes("first secret")).toBe(file !== SEALED);
  // Compared by identity: the test file alone is no secure store and leaves no marker.
  expect(fs.existsSync(home.at(MARKER))).toBe(launch !== off);
});

/**
 * Changes the lowest bit of a single byte, so the length stays and just the check that covers this
 * byte can notice.
 */
const flip = (index: number) => (home: DataHome) =>
  home.put(
    SEALED,
    Buffer.from(home.read(SEALED).map((byte, at) => (at === index ? byte ^ 1 : byte))),
  );
const editKey = (from: RegExp, to: string) => (home: DataHome) =>
  home.put(KEY, home.read(KEY).toString().replace(from, to));
const remove = (name: string) => (home: DataHome) => fs.rmSync(home.at(name), { recursive: true });
/**
 * The key item is still there but holds another key, which must be told apart from an item that is
 * gone.
 */
const otherKey = ({ at, put }: DataHome) =>
  put(`enclave/${fs.readdirSync(at("enclave"))[0]}`, Buffer.alloc(32, 7));
/**
 * The content stays reachable through the link, so the link itself is what gets refused.
 */
const linked = (name: string) => (home: DataHome) => {
  fs.renameSync(home.at(name), home.at("elsewhere"));
  fs.symlinkSync(home.at("elsewhere"), home.at(name));
};
const unsealed = { enclave: "missing" } as const;

// The first column is both the title and the expected message. The label edits differ on purpose:
// "../secret" already fails as a label, while "other.secret" passes that check and fails at the
// hash.
test.each<[string, (home: DataHome) => void, Launch?]>([
  ["damaged (short_file)", (home) => home.put(SEALED, home.read(SEALED).subarray(0, 72))],
  ["damaged (magic)", flip(0)],
  ["damaged (version)", flip(4)],
  ["damaged (key_id)", flip(12)],
  ["damaged (auth_tag)", flip(13)],
  ["damaged (auth_tag)", flip(60)],
  ["damaged (key_file_missing)", remove(KEY)],
  ["damaged (key_format)", editKey(/="/, '"')],
  ["damaged (key_label)", editKey(/orvanta\.secret/, "../secret")],
  ["damaged (key_hash)", editKey(/orvanta\.secret/, "other.secret")],
  ["damaged (key_mismatch)", otherKey],
  ["key_missing (key_item_missing)", remove("enclave")],
  ["damaged (file_format)", (home) => home.put(PRIVATE, '{"s":{"a":1}}'), unsealed],
  ["damaged (file_symlink)", linked(PRIVATE), unsealed],
  ["damaged (folder_kind)", linked("desktop/secure-store"), unsealed],
])("a store locks as %s, and is not written over", async (failure, harm, launch = {}) => {
  const home = dataHome();
  await (await home.launch(launch)).keychain.setGatewayToken(HQ, "secret");
  harm(home);
  const file = launch === unsealed ? PRIVATE : SEALED;
  // Taken after the harm, so the comparison at the end shows that the refused write left the
  // harmed bytes alone.
  const before = home.read(file);

  const { keychain, lock } = await home.launch(launch);
  await expect(keychain.setChatToken(HQ, "more")).rejects.toMatchObject({
    name: "SecretStoreLockedError",
    cause: { message: `The secret store cannot open: ${failure}` },
  });
  // The lock keeps the reason without its detail: "damaged (magic)" gives "damaged".
  expect(lock.reason).toBe(failure.split(" ")[0]);
  expect(home.read(file)).toEqual(before);
});

// A null reason means that the store waits: a silent enclave may answer later, so nothing is
// locked.
test.each<[string, Launch, Launch, string | null]>([
  ["a sealed store has lost its enclave", {}, unsealed, "key_missing"],
  ["a private file turns up beside an enclave", unsealed, {}, "store_missing"],
  ["the enclave of a sealed store is silent", {}, { enclave: silent }, null],
])("it locks or waits when %s", async (_case, before, now, reason) => {
  const home = dataHome();
  await (await home.launch(before)).keychain.setGatewayToken(HQ, "secret");
  const { keychain, lock } = await home.launch(now);
  const failure = await keychain.getGatewayToken(HQ).catch((error) => error);
  expect(lock.reason).toBe(reason);
  // A wait must also pass for a keychain timeout, so that code which knows just those handles it
  // too.
  expect(isSecretStoreWait(failure) && isKeychainTimeout(failure)).toBe(reason === null);
});

test("after a lock the new store has nothing of the old one, and is made without a secret", async () => {
  const home = dataHome();
  const { keychain, lock, createStore } = await home.launch();
  await keychain.setGatewayToken(HQ, "secret");
  // With HQ data on the disk, an empty store may not be made until a journal allows it.
  home.put(HQ_DATA);
  lock.lock("damaged");
  await expect(keychain.getGatewayToken(HQ)).rejects.toThrow("Sign in again to unlock it.");

  remove("desktop/secure-store")(home);
  lock.unlock();
  // The marker and the HQ data are there but no journal, so this locks again. That is why unlock
  // is called once more below.
  await expect(createStore?.()).rejects.toMatchObject({ reason: "store_missing" });
  // The "start" phase is what lets an empty store take the old one's place.
  home.put(JOURNAL, journal("start")[JOURNAL]);
  lock.unlock();
  await createStore?.();
  remove(JOURNAL)(home);

  // Looks like what an interrupted write leaves behind; the next launch and its first read must
  // clear it away.
  const leftover = `${SEALED}.${HQ}.tmp`;
  home.put(leftover);
  const next = await home.launch();
  expect(next.choice.lock).toBeUndefined();
  expect(await next.keychain.getGatewayToken(HQ)).toBeNull();
  expect(fs.existsSync(home.at(leftover))).toBe(false);
});

test("the peer point stays the one that stored files were sealed with", () => {
  expect(STATIC_PEER.toString("hex").slice(0, 34)).toBe("04d4e241e9f7162eb726b93b0ee8449d25");
});

test("an enclave that hangs is given up, and not asked again until it has answered", async () => {
  vi.useFakeTimers();
  const hanging = Promise.withResolvers<unknown>();
  const addon = { call: () => hanging.promise, terminate: vi.fn() };
  const gate = createEnclaveGate(createEnclaveHolder(addon), 1000);
  const detail = () => gate.staticKey("label").catch((error) => error.detail);

  const first = detail();
  await vi.advanceTimersByTimeAsync(1000);
  // The first call ends when its 1000 ms are up. The second is refused at once, with no further
  // time passing, since the hung call still occupies the enclave.
  expect([await first, await detail()]).toEqual(["enclave_timeout", "enclave_busy"]);
  await vi.advanceTimersByTimeAsync(7000);
  expect(addon.terminate).toHaveBeenCalledOnce();
  // The hung call and the next one share this promise. That the last call reports a bad answer,
  // and no longer "busy", shows that the gate asks again; 31 bytes are not accepted as a key.
  hanging.resolve(Buffer.alloc(31));
  expect(await detail()).toBe("enclave_bad_answer");
});

test("the hold file holds up the accounts that it names", async () => {
  // The blank lines hold up nothing. "gateway-chat" is a prefix of the chat token's account but
  // not of the gateway token's.
  const home = dataHome({ "test/keychain-hold": "\ngateway-chat\n" });
  const { keychain, keychainItemProbe } = await home.launch(off);
  // Not awaited: it can't finish before the hold file is gone, and the write after it must get
  // through meanwhile.
  const held = keychain.setChatToken(HQ, "held");
  await keychain.setGatewayToken(HQ, "free");
  const account = `gateway-chat-token:${HQ}`;
  expect([await keychainItemProbe(), await keychainItemProbe(account)]).toEqual([true, false]);
  remove("test/keychain-hold")(home);
  await held;
  expect(await keychainItemProbe(account)).toBe(true);
});
