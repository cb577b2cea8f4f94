import { once } from "node:events";
import * as fs from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSettingsStore } from "../../settings/settings-store.ts";
import { isLegacyHqRunning, OlderHqRunsError } from "./legacy-hq.ts";
import { moveRelayIdentity } from "./legacy-move.ts";
import { readMoveMarkerHqId } from "./move-marker.ts";
import { carryOlderDataForward } from "./older-installation.ts";

// Some write and read hundreds of homes.
vi.setConfig({ testTimeout: 300_000 });

/** Once its changes are used up the disk takes no more, as if the process had been killed. */
const disk = vi.hoisted(() => ({ changesLeft: Infinity, otherDisk: /^$/, stuck: "" }));

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const counted =
    <Args extends unknown[]>(change: (...args: Args) => Promise<unknown>) =>
    async (...args: Args) => {
      disk.changesLeft -= 1;
      if (disk.changesLeft < 0) throw new Error("killed");
      return change(...args);
    };
  const rename = async (from: string, to: string) => {
    if (from === disk.stuck) throw Object.assign(new Error("mount point"), { code: "EBUSY" });
    if (disk.otherDisk.test(from) === disk.otherDisk.test(to)) return real.rename(from, to);
    throw Object.assign(new Error("cross-device link"), { code: "EXDEV" });
  };
  // Flushing is for power cuts, and would only slow down these many moves.
  const open = async (...args: Parameters<typeof real.open>) =>
    Object.assign(await real.open(...args), { sync: async () => {} });
  return {
    ...real,
    rename: counted(rename),
    cp: counted(real.cp),
    mkdir: counted(real.mkdir),
    open: counted(open),
    rm: counted(real.rm),
    rmdir: counted(real.rmdir),
  };
});

beforeEach(() => {
  Object.assign(disk, { changesLeft: Infinity, otherDisk: /^$/ });
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});

const HQ_ID = "11111111-1111-4111-8111-111111111111";
const OTHER_ID = "22222222-2222-4222-8222-222222222222";
const HQ = `.orvanta/${HQ_ID}`;
const MARKER = ".zelk/MOVED-TO-ORVANTA.txt";
const SETTINGS = ".orvanta/desktop/settings.json";

type Files = Record<string, string>;

const agents = (...workspaces: string[]) =>
  `${JSON.stringify(
    workspaces.map((workspace) => ({ config: { workspace } })),
    null,
    2,
  )}\n`;

/** A user's home with these files; "~" in them stands for it. */
function homeWith(files: Files) {
  // The marker's sentence holds " on " too.
  const root = fs.mkdtempSync(join(tmpdir(), "data on disk-"));
  onTestFinished(() => fs.rmSync(root, { recursive: true }));
  const at = (name: string) => join(root, name);
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(dirname(at(name)), { recursive: true });
    fs.writeFileSync(at(name), text.replaceAll("~", root));
  }
  const settings = createSettingsStore(at(".orvanta/desktop"));
  return {
    at,
    settings,
    start: async ({ isRunning = false, env = {} } = {}) =>
      carryOlderDataForward(
        {
          source: { gateway: at("old/hq"), workspaces: at("old/work"), desktop: at("old/app") },
          legacyHome: at(".zelk"),
          home: at(".orvanta"),
          hqId: (await readMoveMarkerHqId(at(".zelk"))) ?? HQ_ID,
          settings,
          isRunning: async () => isRunning,
          hqLabel: async () => "Attic Mac",
        },
        env,
      ),
    files: (): Files =>
      Object.fromEntries(
        fs
          .readdirSync(root, { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile() && !entry.name.endsWith(".tmp"))
          .map((entry) => join(entry.parentPath, entry.name))
          .map((path) => [
            relative(root, path),
            fs
              .readFileSync(path, "utf8")
              .replaceAll(root, "~")
              .replace(/\d{4}-.{18}Z/, "TIME"),
          ]),
      ),
  };
}

const OLDEST: Files = {
  "old/hq/agents.json": agents("~/old/work/greta", "~/old/hq/own", "~/old/workshop"),
  "old/hq/own/plan.md": "plan",
  "old/work/greta/notes.md": "notes",
  "old/app/settings.json": '{"accountEmail":"old@example.test","closeSheetSeen":true}',
  "old/app/gateway-state.json": "state",
  "old/app/conversations/1.json": "chat",
  "old/app/logs/km.log": "application",
  "old/app/logs/gateway.log": "hq",
};

const LEGACY: Files = {
  ".zelk/gateway/agents.json": agents(
    "~/.zelk/workspaces/greta",
    "~/.zelk/gateway/own",
    "~/old/workshop",
  ),
  ".zelk/gateway/own/plan.md": "plan",
  ".zelk/workspaces/greta/notes.md": "notes",
  ".zelk/desktop/settings.json": '{"accountEmail":"old@example.test","closeSheetSeen":true}',
  ".zelk/desktop/gateway-state.json": "state",
  ".zelk/desktop/conversations/1.json": "chat",
  ".zelk/logs/km.log": "application",
  ".zelk/logs/gateway.log": "hq",
};

const MOVED: Files = {
  [MARKER]: `Your Orvanta data moved to ~/${HQ} on TIME.\n`,
  [`${HQ}/agents.json`]: agents(`~/${HQ}/workspaces/greta`, `~/${HQ}/own`, "~/old/workshop"),
  [`${HQ}/own/plan.md`]: "plan",
  [`${HQ}/workspaces/greta/notes.md`]: "notes",
  [`${HQ}/gateway-state.json`]: "state",
  [`${HQ}/logs/hq.log`]: "hq",
  [`${HQ}/hq.json`]: `${JSON.stringify({ hqId: HQ_ID, displayName: "Attic Mac", createdAt: "TIME" }, null, 2)}\n`,
  ".orvanta/desktop/conversations/1.json": "chat",
  ".orvanta/desktop/km.log": "application",
};

test.each([
  { from: "the oldest layout", files: OLDEST },
  { from: "the oldest layout on another disk", files: OLDEST, otherDisk: /\/old\// },
  { from: "the legacy home", files: LEGACY },
  { from: "the legacy home on another disk", files: LEGACY, otherDisk: /\.zelk/ },
  {
    from: "the legacy home, into folders that are there",
    files: {
      ...LEGACY,
      [`${HQ}/workspaces/greta2`]: "",
      [SETTINGS]: '{"accountEmail":"new@example.test"}',
    },
    kept: { [`${HQ}/workspaces/greta2`]: "" },
    accountEmail: "new@example.test",
  },
])("killed after any step of the move from $from, the next start finishes it", async (given) => {
  const { files, otherDisk = /^$/, kept = {}, accountEmail = "old@example.test" } = given;
  let steps = 0;
  for (let wasKilled = true; wasKilled; steps += 1) {
    const home = homeWith(files);
    Object.assign(disk, { changesLeft: steps, otherDisk });
    await home.start();
    wasKilled = disk.changesLeft < 0;
    disk.changesLeft = Infinity;

    const when = `killed after ${steps} steps`;
    expect(await home.start(), when).toBeNull();
    expect(home.files(), when).toEqual({ ...MOVED, ...kept, [SETTINGS]: expect.any(String) });
    expect(await home.settings.get(), when).toEqual({
      accountEmail,
      closeSheetSeen: true,
      activeHqId: HQ_ID,
    });
  }
  expect(steps).toBeGreaterThan(15);
});

test.each([
  ["the oldest HQ runs", OLDEST, { isRunning: true }, new OlderHqRunsError().message],
  ["the legacy HQ runs", LEGACY, { isRunning: true }, new OlderHqRunsError().message],
  ["the run has a data folder of its own", OLDEST, { env: { KM_DATA_DIR: "/x" } }, null],
  ["the user chose the data home", LEGACY, { env: { ORVANTA_HOME: "/x" } }, null],
  ["there never was an older version", {}, {}, null],
  ["the HQ that moved was given up", { [MARKER]: `moved to ~/${HQ} on TIME.` }, {}, null],
])("nothing changes when %s", async (_case, files, options, blocked) => {
  const home = homeWith(files);
  expect(await home.start(options)).toBe(blocked);
  expect(home.files()).toEqual(files);
});

test("what the legacy home had replaced doesn't come back at a later start", async () => {
  const stale = { "old/hq/removed.json": "", "old/app/settings.json": '{"hqId":"stale"}' };
  const home = homeWith({ ...LEGACY, ...stale });
  await home.start();
  await home.start();
  expect(home.files()).toEqual({ ...MOVED, ...stale, [SETTINGS]: expect.any(String) });
});

test.each([
  ["old/work", /^$/],
  [".zelk/workspaces.migrating", /\/old\//],
])(
  "an old folder that can't move stays in use, and holds up nothing else: %s",
  async (stuck, otherDisk) => {
    const home = homeWith(OLDEST);
    Object.assign(disk, { stuck: home.at(stuck), otherDisk });
    expect(await home.start()).toBeNull();
    expect(home.files()).toMatchObject({
      [`${HQ}/agents.json`]: agents("~/old/work/greta", `~/${HQ}/own`, "~/old/workshop"),
      "old/work/greta/notes.md": "notes",
      ".orvanta/desktop/conversations/1.json": "chat",
    });
    expect(await home.settings.get()).toMatchObject({ accountEmail: "old@example.test" });
  },
);

test.each(["old/hq", "old/app/settings.json"])(
  "the oldest layout holds up the start while %s can't move, and a later try takes all",
  async (stuck) => {
    const home = homeWith(OLDEST);
    disk.stuck = home.at(stuck);
    expect(await home.start()).toBe(
      `orvanta could not move your data from ${home.at("old/hq")} to ~/.zelk: mount point. Fix the folder, then click Try again.`,
    );
    expect(await home.settings.get()).toEqual({});
    disk.stuck = "";
    expect(await home.start()).toBeNull();
    expect(home.files()).toEqual({ ...MOVED, [SETTINGS]: expect.any(String) });
  },
);

test("a file in the place of the legacy home is named, and no reason to begin anew", async () => {
  const home = homeWith({ ...OLDEST, ".zelk": "in the way" });
  expect(await home.start()).toMatch(
    /^orvanta could not move your data from .*old\/hq to ~\/\.zelk: /,
  );
  expect(await home.settings.get()).toEqual({});
  fs.rmSync(home.at(".zelk"));
  expect(await home.start()).toBeNull();
  expect(home.files()).toEqual({ ...MOVED, [SETTINGS]: expect.any(String) });
});

test("once an HQ is chosen, nothing that an older version writes takes its place", async () => {
  const home = homeWith(LEGACY);
  await home.start();
  await home.settings.set({ activeHqId: OTHER_ID });
  const later = home.at(".zelk/gateway/new.json");
  fs.mkdirSync(dirname(later));
  fs.writeFileSync(later, "new");
  expect(await home.start({ isRunning: true })).toBeNull();
  expect(home.files()).toMatchObject({ ...MOVED, ".zelk/gateway/new.json": "new" });
  expect(await home.settings.get()).toMatchObject({ activeHqId: OTHER_ID });
});

test("the relay identity moves once, when the keychain answers", async () => {
  const home = homeWith(LEGACY);
  await home.start();
  const migrate = vi.fn(async () => true).mockRejectedValueOnce(new Error("locked"));
  for (let reads = 0; reads < 3; reads += 1) await moveRelayIdentity(home.at(HQ), migrate);
  expect(migrate.mock.calls).toEqual([[HQ_ID], [HQ_ID]]);
});

test("what is there is never overwritten, and a path follows only a folder that moved", async () => {
  const old = "~/.zelk/workspaces";
  const stays = [`${old}/taken`, `${old}/taken/link/../b`, `${old}/../gateway2`];
  const home = homeWith({
    ".zelk/gateway/agents.json": "older",
    ".zelk/workspaces/taken/file": "older",
    ".zelk/workspaces/b/file": "b",
    [`${HQ}/workspaces/taken/file`]: "newer",
    [`${HQ}/agents.json`]: agents(`${old}/b`, `${old}/taken/../b`, ...stays),
  });
  fs.symlinkSync(tmpdir(), home.at(".zelk/workspaces/taken/link"));
  await home.start();
  fs.rmSync(home.at(".zelk/workspaces/taken/link"));
  expect(home.files()).toMatchObject({
    ".zelk/gateway/agents.json": "older",
    ".zelk/workspaces/taken/file": "older",
    [`${HQ}/workspaces/taken/file`]: "newer",
    [`${HQ}/agents.json`]: agents(`~/${HQ}/workspaces/b`, `~/${HQ}/workspaces/b`, ...stays),
  });
});

test.each<[string, RequestListener | null, boolean]>([
  ["answers", (_request, answer) => answer.end(), true],
  ["takes the connection and keeps silent", () => {}, true],
  ["is another program", (_request, answer) => answer.writeHead(404).end(), false],
  ["is gone", null, false],
])("whether the older HQ runs when it %s", async (_case, listener, isRunning) => {
  const server = createServer(listener ?? undefined).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  if (listener) onTestFinished(() => void server.close());
  else server.close();
  const { at } = homeWith({ "gateway-state.json": JSON.stringify({ port }) });
  const patience = {
    totalMs: 100,
    intervalMs: 10,
    answerMs: listener?.length === 0 ? 300 : 10_000,
  };
  expect(await isLegacyHqRunning(at(""), patience)).toBe(isRunning);
});
