/*
 * Checks the data home on real files: paths, folder listing, the choice of the active HQ, damaged
 * settings, the record of the running HQ and the labels. Before each test ORVANTA_HOME is pointed
 * at a new temporary folder, which the path helpers then use, and afterwards it is deleted. Tests
 * that need a running HQ write the pid of the test process into "ports.json".
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { newHqId } from "../../lib/hq-id.ts";
import { createSettingsStore } from "../../settings/settings-store.ts";
import { prepareActiveHq } from "./active-hq-folder.ts";
import { clearDesktopState, readDesktopState, writeDesktopState } from "./desktop-state.ts";
import { listHqs, resolveActiveHqId } from "./hq-folders.ts";
import { accountHqLabel, macHqLabel } from "./hq-label.ts";
import { createHqFolder, readHqMeta, takesLegacyBearers } from "./hq-meta.ts";
import { applicationDataDir, hqDir, orvantaHome, profileHqHome } from "./paths.ts";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "orvanta-home-"));
  vi.stubEnv("ORVANTA_HOME", home);
});
afterEach(() => {
  // Also takes back the HOME and ORVANTA_HOME that single tests stub.
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

/**
 * Valid v4 ids in ascending order, which the sorting by id in listHqs makes visible.
 */
const A = "0a000000-0000-4000-8000-000000000000";
const B = "0b000000-0000-4000-8000-000000000000";
const C = "0c000000-0000-4000-8000-000000000000";

describe("where the data lies", () => {
  test("a blank home counts as none, and no id leaves the home", () => {
    vi.stubEnv("HOME", "/home/someone");
    expect(orvantaHome({ ORVANTA_HOME: "  " })).toBe("/home/someone/.orvanta");
    expect(applicationDataDir({ ORVANTA_HOME: "/data" })).toBe("/data/desktop");
    expect(applicationDataDir({ ORVANTA_HOME: "/data", KM_DATA_DIR: "/run" })).toBe("/run");
    // A path upwards, capital letters and a version digit of 1 instead of 4: each must be refused
    // before it becomes a folder name.
    for (const id of ["..", A.toUpperCase(), "0a000000-0000-1000-8000-000000000000"]) {
      expect(() => hqDir(id)).toThrow(`"${id}" is not a valid HQ id (lowercase UUID v4)`);
    }
  });

  // The third row sets the same home as the bundle, apart from blanks and a line break, so it
  // doesn't count as the user's choice and the profile's home still applies. The last row differs
  // from the bundle's "/b" and gives null.
  test.each([
    ["no profile", {}, null],
    ["a profile", { KM_DATA_DIR: "/run" }, "/run/orvanta"],
    ["the bundle's own home", { KM_DATA_DIR: "/run", ORVANTA_HOME: " /b " }, "/run/orvanta"],
    ["a home of the user's choice", { KM_DATA_DIR: "/run", ORVANTA_HOME: "/mine" }, null],
  ])("the profile's home: %s", (_case, env, expected) => {
    expect(profileHqHome(env, () => "/b\n")).toBe(expected);
  });
});

describe("the HQ folders", () => {
  test("only folders that an HQ has marked are listed", async () => {
    await createHqFolder(hqDir(B), B, "Studio");
    mkdirSync(hqDir(A));
    // This folder has no "hq.json": "ports.json" alone marks it, and the living pid makes it count
    // as running.
    const ports = { managementPort: 1, channelPort: 2, pid: process.pid, startedAt: "now" };
    writeFileSync(join(hqDir(A), "ports.json"), JSON.stringify(ports));
    // Neither of these two may be listed: the first has a valid id but no marker, the second has a
    // marker-free name that is no id.
    mkdirSync(hqDir(newHqId()));
    mkdirSync(join(home, "desktop"));
    expect(await listHqs()).toEqual([
      { hqId: A, dir: hqDir(A), running: true },
      { hqId: B, dir: hqDir(B), running: false },
    ]);
  });

  const one = [{ hqId: A }];
  const two = [{ hqId: A }, { hqId: B }];
  // The second row's B is missing from the list and kept because the folder check, passed in
  // below, says yes to B. "gone" is no valid id, so the only listed HQ takes its place. C is
  // neither listed nor has a folder, and stays because its setup was completed.
  test.each([
    ["the saved one", { activeHqId: B }, two, B],
    ["a saved one that has only its folder", { activeHqId: B }, one, B],
    ["the only one", { activeHqId: "gone" }, one, A],
    ["none of several", {}, two, "new"],
    ["none", {}, [], "new"],
    ["one that was set up and is away", { activeHqId: C, setupCompletedAt: "2026" }, one, C],
  ])("the active HQ: %s", (_case, settings, listed, expected) => {
    expect(
      resolveActiveHqId(
        settings,
        listed,
        () => "new",
        (id) => id === B,
      ),
    ).toBe(expected);
  });

  test("a first start makes a folder, and the next ones go by it, also while it is away", async () => {
    mkdirSync(join(home, "desktop"));
    const settings = createSettingsStore(join(home, "desktop"));
    const active = await prepareActiveHq(settings);
    expect(await settings.get()).toEqual({ activeHqId: active.hqId });
    expect(await readHqMeta(active.dir)).toMatchObject({ skipLegacyBearers: true });
    // The mask leaves just the permission bits: the record may be read and written by its owner
    // alone.
    expect(statSync(join(active.dir, "hq.json")).mode & 0o777).toBe(0o600);
    // From here on the HQ counts as set up, which is what keeps it chosen once its folder is gone.
    await settings.set({ setupCompletedAt: "2026-01-01" });
    expect(await prepareActiveHq(settings)).toEqual(active);

    rmSync(active.dir, { recursive: true });
    expect(await prepareActiveHq(settings)).toEqual(active);
    // An empty one in its place would pass for the HQ.
    expect(existsSync(active.dir)).toBe(false);
  });

  test("an older folder gets its record and still takes over the older bearers", async () => {
    mkdirSync(join(home, "desktop"));
    mkdirSync(hqDir(A));
    // A marker, as an older folder would have it. It makes A the only listed HQ, and so the active
    // one without any saved choice.
    writeFileSync(join(hqDir(A), "agents.json"), "[]");
    // JSON that was cut short can be read but holds no record, so ensureHqMeta writes a new one,
    // without skipLegacyBearers.
    writeFileSync(join(hqDir(A), "hq.json"), '{"hqId": ');
    expect(await prepareActiveHq(createSettingsStore(join(home, "desktop")))).toMatchObject({
      hqId: A,
    });
    expect(await readHqMeta(hqDir(A))).toMatchObject({ hqId: A });
    expect(await takesLegacyBearers(hqDir(A))).toBe(true);
  });

  test("a record that can't be read now isn't replaced", async () => {
    mkdirSync(join(home, "desktop"));
    mkdirSync(hqDir(A));
    const record = join(hqDir(A), "hq.json");
    // A link to itself exists but fails to open. That differs from a missing file, and
    // ensureHqMeta must then leave it alone.
    symlinkSync("hq.json", record);
    const settings = createSettingsStore(join(home, "desktop"));
    await settings.set({ activeHqId: A });
    expect(await prepareActiveHq(settings)).toMatchObject({ hqId: A });
    // lstat looks at the link itself; a replaced record would be a plain file here.
    expect(lstatSync(record).isSymbolicLink()).toBe(true);
  });

  // Makes two HQs of which B is the newer, and returns the path of the settings file for the test
  // to spoil.
  const twoHqs = async () => {
    mkdirSync(join(home, "desktop"));
    for (const [hqId, createdAt] of [
      [A, "2026-01-01"],
      [B, "2026-02-01"],
    ] as const) {
      mkdirSync(hqDir(hqId));
      writeFileSync(
        join(hqDir(hqId), "hq.json"),
        JSON.stringify({ hqId, displayName: "", createdAt }),
      );
    }
    return join(home, "desktop", "settings.json");
  };

  // The rows follow the order in recoverChoice: a full or partial id first, here cut to
  // "0a000000-0000", then a running HQ, then the newest. A wins the third row although B is newer,
  // since A runs. An empty file counts as damaged too, otherwise two listed HQs would lead to a
  // new one.
  test.each([
    ["names it", `{"activeHqId": "${A}", "setupComp`, null, A],
    ["names its beginning", `{"activeHqId": "${A.slice(0, 13)}`, null, A],
    ["names none: the running one", `{"accountEm`, A, A],
    ["names none: the newest one", `{"accountEm`, null, B],
    ["is empty", "", null, B],
  ])("a settings file that was cut short and %s", async (_case, text, running, expected) => {
    writeFileSync(await twoHqs(), text);
    const ports = { pid: process.pid, managementPort: 1, channelPort: 2, startedAt: "now" };
    if (running) writeFileSync(join(hqDir(running), "ports.json"), JSON.stringify(ports));
    const settings = createSettingsStore(join(home, "desktop"));
    expect(await prepareActiveHq(settings)).toMatchObject({ hqId: expected });
    // The guess is saved, so the next start finds a whole settings file again.
    expect(await settings.get()).toEqual({ activeHqId: expected });
  });

  test("a settings file that can't be read makes no further HQ", async () => {
    // A folder in the place of "settings.json" makes reading fail with EISDIR. That is no damaged
    // text to guess from, and the start has to stop before it creates a folder.
    mkdirSync(await twoHqs());
    const failure = prepareActiveHq(createSettingsStore(join(home, "desktop")));
    await expect(failure).rejects.toThrow("EISDIR");
    expect(await listHqs()).toHaveLength(2);
  });

  test("a home that can't be used names the folder", async () => {
    // The home is a plain file, so no folder can be made beneath it. Listing it gives no HQs, a
    // new id is chosen, and the message therefore names the path with that id. The settings lie
    // outside, in the real temporary folder, so that they aren't what fails.
    vi.stubEnv("ORVANTA_HOME", join(home, "file"));
    writeFileSync(join(home, "file"), "");
    await expect(prepareActiveHq(createSettingsStore(home))).rejects.toThrow(
      /^orvanta cannot prepare its HQ folder at .*file\/[0-9a-f-]{36}: E/,
    );
  });
});

test("the record of the running HQ replaces an older version's", async () => {
  const state = { hqId: A, pid: 7, startedAt: "now", port: 1, channelPort: 2 };
  const older = join(home, "gateway-state.json");
  // JSON.stringify drops a key whose value is undefined, so this is a record without hqId, which
  // is read as "".
  writeFileSync(older, JSON.stringify({ ...state, hqId: undefined }));
  expect(await readDesktopState(home)).toEqual({ ...state, hqId: "" });
  await writeDesktopState(home, state);
  // The older file is still there; the newer name is looked up first and wins.
  expect(await readDesktopState(home)).toEqual(state);
  expect(readFileSync(join(home, "desktop-state.json"), "utf8")).toBe(
    JSON.stringify(state, null, 2),
  );
  // A port as text and pids below 1 make the record invalid. The result is null although the older
  // file still holds a good record: a newer file that is there hides it. On POSIX systems a signal
  // to pid 0 or -1 would go to more than one process.
  for (const wrong of [{ port: "1" }, { pid: 0 }, { pid: -1 }]) {
    writeFileSync(join(home, "desktop-state.json"), JSON.stringify({ ...state, ...wrong }));
    expect(await readDesktopState(home)).toBeNull();
  }
  // Both names must go; with the newer one alone removed, the older record would show up again.
  await clearDesktopState(home);
  expect(await readDesktopState(home)).toBeNull();
});

describe("what an HQ is called", () => {
  // The ending goes in any case of letters, and runs of "-" and "_" become one space, so
  // "studio_mac--2.LOCAL" reads "studio mac 2". "-_-" leaves nothing and falls back to "My Mac"; a
  // long name is cut at 64.
  test.each([
    ["Studio-MacBook-Pro.local", "Studio MacBook Pro"],
    ["studio_mac--2.LOCAL", "studio mac 2"],
    ["-_-", "My Mac"],
    ["x".repeat(100), "x".repeat(64)],
  ])("by the host name %s", async (host, label) => {
    const computer = { platform: "linux", hostname: () => host, run: async () => "" } as const;
    expect(await macHqLabel(computer)).toBe(label);
  });

  test("by the computer's own name where it has one", async () => {
    const hostname = () => "mac-1.local";
    const platform = "darwin";
    // The computer's own name is just trimmed: its hyphen stays, unlike that of a host name.
    expect(await macHqLabel({ platform, hostname, run: async () => "Ana's-Mac\n" })).toBe(
      "Ana's-Mac",
    );
    // A tool that fails leaves the name empty, and the host name "mac-1.local" is used as
    // elsewhere.
    const run = () => Promise.reject(new Error("no such tool"));
    expect(await macHqLabel({ platform, hostname, run })).toBe("mac 1");
  });

  test("by the account, unless it can't say", async () => {
    const deps = {
      getIssuedGateway: async () => ({ gatewayId: "g" }),
      getToken: async () => "token",
      listGateways: async () => [{ gatewayId: "g", displayName: "Office" }],
    };
    expect(await accountHqLabel(deps)).toBe("Office");
    const silent = () => Promise.reject(new Error("offline"));
    expect(await accountHqLabel({ ...deps, listGateways: silent })).toBeNull();
    expect(await accountHqLabel({ ...deps, getToken: async () => null })).toBeNull();
    expect(await accountHqLabel({ ...deps, getIssuedGateway: silent })).toBeNull();
    // Never settles, so only the limit of 2000 ms in accountHqLabel can end the wait; this test
    // takes about that long.
    const unanswered = () => new Promise<never>(() => {});
    expect(await accountHqLabel({ ...deps, listGateways: unanswered })).toBeNull();
  });
});
