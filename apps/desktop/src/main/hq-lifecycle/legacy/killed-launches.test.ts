import { spawn } from "node:child_process";
import { once } from "node:events";
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

const IN_MEMORY = "/dev/shm";
const isInMemory = fs.statSync(tmpdir()).dev === fs.statSync(IN_MEMORY).dev;
const ANOTHER_DISK = isInMemory ? "/var/tmp" : IN_MEMORY;

const source = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);

/** What a launch does before anything else touches the data. */
const LAUNCH = `
  import { takeOverOlderData } from ${source("../../compose/older-data.ts")};
  import { createSettingsStore } from ${source("../../settings/settings-store.ts")};
  import { desktopDir } from ${source("../data-home/paths.ts")};
  const { blocked } = await takeOverOlderData(createSettingsStore(desktopDir()), {});
  if (blocked !== null) throw new Error(blocked);
`;

/**
 * It dies of SIGKILL right after it has renamed or removed this many files of the user's data. It
 * doesn't wait for an older HQ to quit, since none runs.
 */
const killedAfter = (changes: number) => `
  import files from "node:fs/promises";
  import { enableCompileCache, syncBuiltinESMExports } from "node:module";
  import timers from "node:timers/promises";
  enableCompileCache();
  let left = ${changes};
  for (const name of ["rename", "rm", "rmdir"]) {
    const change = files[name];
    files[name] = async (path, ...rest) => {
      await change(path, ...rest);
      if (/zelk|\\.orvanta/.test(path) && --left === 0) process.kill(process.pid, "SIGKILL");
    };
  }
  timers.setTimeout = async () => {};
  syncBuiltinESMExports();
`;

/** In a process of its own; answers its exit code, or the signal that ended it. */
async function launch(home: string, changes = Infinity): Promise<unknown> {
  const preload = `data:text/javascript,${encodeURIComponent(killedAfter(changes))}`;
  const args = ["--import", preload, "--input-type=module", "--eval", LAUNCH];
  const env = { PATH: process.env.PATH, HOME: home };
  const process_ = spawn(process.execPath, args, { env, stdio: ["ignore", "ignore", "inherit"] });
  const [code, signal] = await once(process_, "exit");
  return signal ?? code;
}

const temporaryFolder = (parent: string) => {
  const folder = fs.mkdtempSync(join(parent, "orvanta-older-"));
  onTestFinished(() => fs.rmSync(folder, { recursive: true }));
  return folder;
};

/** A user's home with these files; "~" in them stands for it. */
function homeWith(files: Record<string, string>): string {
  const home = temporaryFolder(tmpdir());
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(dirname(join(home, name)), { recursive: true });
    fs.writeFileSync(join(home, name), text.replaceAll("~", home));
  }
  return home;
}

/** All files below a home's folders by their names, whatever its HQ's id and the time. */
function filesIn(home: string): Record<string, string> {
  const anyway = (text: string) =>
    text
      .replaceAll(home, "~")
      .replace(/[0-9a-f]{8}-[0-9a-f-]{27}/g, "HQ")
      .replace(/\d{4}-.{18}Z/g, "TIME");
  // Each of them may be a link to another disk.
  const paths = fs
    .readdirSync(home)
    .flatMap((folder) =>
      fs
        .readdirSync(join(home, folder), { recursive: true, encoding: "utf8" })
        .map((name) => join(home, folder, name)),
    );
  return Object.fromEntries(
    paths
      .filter((path) => fs.statSync(path).isFile())
      .map((path) => [anyway(path), anyway(fs.readFileSync(path, "utf8"))]),
  );
}

const SETTINGS = '{"accountEmail":"ada@example.test"}';
/** Where no older HQ listens. */
const STATE = '{"port":1}';
const agentsIn = (workspace: string) => JSON.stringify([{ config: { workspace } }]);

const VERY_FIRST_VERSIONS = {
  ".local/share/zelk-gateway/agents.json": agentsIn("~/zelk-workspaces/greta"),
  ".local/share/zelk/settings.json": SETTINGS,
  ".local/share/zelk/gateway-state.json": STATE,
  ".local/share/zelk/logs/km.log": "the old application\n",
  ".local/share/zelk/logs/gateway.log": "the old HQ\n",
  "zelk-workspaces/greta/notes.md": "Buy milk",
};

const LEGACY_HOME = {
  ".zelk/gateway/agents.json": agentsIn("~/.zelk/workspaces/greta"),
  ".zelk/desktop/settings.json": SETTINGS,
  ".zelk/desktop/gateway-state.json": STATE,
  ".zelk/workspaces/greta/notes.md": "Buy milk",
};

function moveToAnotherDisk(folder: string): void {
  const place = temporaryFolder(ANOTHER_DISK);
  fs.cpSync(folder, place, { recursive: true });
  fs.rmSync(folder, { recursive: true });
  fs.symlinkSync(place, folder);
}

test.each([
  // Each launch gets this many changes further, and is then killed.
  { of: "the very first versions", files: VERY_FIRST_VERSIONS, kills: [1, 4, 3, 1, 3, 4] },
  { of: "a legacy home on another disk", files: LEGACY_HOME, kills: [2, 3], isElsewhere: true },
])(
  "launches that are killed on the way lose nothing of $of",
  async ({ files, kills, ...given }) => {
    const undisturbed = homeWith(files);
    expect(await launch(undisturbed)).toBe(0);
    const moved = filesIn(undisturbed);
    expect(moved).toMatchObject({
      "~/.orvanta/HQ/workspaces/greta/notes.md": "Buy milk",
      "~/.orvanta/HQ/agents.json": expect.stringContaining('"~/.orvanta/HQ/workspaces/greta"'),
      "~/.orvanta/desktop/settings.json": expect.stringContaining("ada@example.test"),
    });

    const home = homeWith(files);
    if (given.isElsewhere) moveToAnotherDisk(join(home, ".zelk"));
    for (const changes of kills) {
      expect(await launch(home, changes)).toBe("SIGKILL");
      expect(fs.globSync(join(home, ".orvanta/*/hq.json"))).toEqual([]);
    }
    expect(await launch(home)).toBe(0);
    expect(filesIn(home)).toEqual(moved);

    // What an older version writes from now on stays where it is.
    const later = join(home, ".zelk/gateway/agents.json");
    fs.mkdirSync(dirname(later));
    fs.writeFileSync(later, "[]");
    expect(await launch(home)).toBe(0);
    expect(filesIn(home)).toEqual({ ...moved, "~/.zelk/gateway/agents.json": "[]" });
  },
);
