/*
 * Tries the process helpers on real processes, sockets and files where it can, and hands in the
 * answers that would otherwise depend on the machine. Every test gets a fresh folder in `dir`,
 * where the lock tests write "ports.json" and "hq.lock" as an HQ would leave them. The test
 * process itself plays that HQ: its pid is sure to be alive, so only the identity lookup is
 * replaced. The listing test needs `ps` and `sleep`, and the spawner test runs `true`.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { compareHqVersions } from "../supervisor/version.ts";
import { isPortFree, resolveGatewayPorts } from "./fixed-ports.ts";
import { hqChildEnv } from "./hq-environment.ts";
import { readHqInstanceId, readOrCreateHqInstanceId } from "./instance-id.ts";
import { listsOtherUser } from "./other-users.ts";
import { getProcessIdentity, linuxIdentity } from "./process-identity.ts";
import { commandLineHqPids, listProcessCommandLines, listProcessTable } from "./process-listing.ts";
import { hqStopped, isLockedElsewhere, lockedHq, provenHqPid } from "./running-files.ts";
import { defaultProcessKiller } from "./signals.ts";
import { makePackagedSpawner } from "./spawner.ts";

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), "orvanta-process-"));
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

test("the killer never reaches more than the process or group that it names", () => {
  // All three fail isProcessId, so `signal` throws before process.kill could take 0 or -1 for a
  // whole group or for everything.
  for (const id of [0, -1, 1.5]) {
    expect(() => defaultProcessKiller.signal(id, "SIGKILL")).toThrow("no process id");
    // The probe must refuse these by itself: signal 0 sent to process 0 reaches the caller's own
    // group and succeeds, which would look like life.
    expect(defaultProcessKiller.isAlive(id)).toBe(false);
  }
  // 1 is a valid process id but no group to signal, since its negation is -1, which means every
  // process within reach.
  for (const id of [0, 1, -1]) {
    expect(() => defaultProcessKiller.signalGroup(id, "SIGKILL")).toThrow("no process group");
  }
});

describe("what the HQ's files prove", () => {
  const { pid } = process;
  // Nothing connects to these ports, so they only have to be integers. The pid and `startedAt`
  // must equal the lock's, or the two files don't count as one start.
  const ports = { managementPort: 1, channelPort: 2, pid, startedAt: "t" };
  const lock = { pid, startedAt: "t", processIdentity: "me" };
  const identity = async () => "me";
  const write = (name: string, value: unknown) =>
    writeFileSync(join(dir, name), JSON.stringify(value));

  // The last column is the pid and identity that lockedHq should give. A lock with "x" against the
  // looked-up "me" is "other"; a lock without an identity leaves nothing to compare and is
  // "unknown".
  test.each([
    ["a live HQ", ports, lock, { pid, identity: "same" }],
    [
      "an id that was given away",
      ports,
      { ...lock, processIdentity: "x" },
      { pid, identity: "other" },
    ],
    ["a lock without identity", ports, { pid, startedAt: "t" }, { pid, identity: "unknown" }],
    ["a lock of another start", ports, { ...lock, startedAt: "u" }, null],
    ["an id written as text", { ...ports, pid: String(pid) }, lock, null],
    ["the id of every process", { ...ports, pid: -1 }, { ...lock, pid: -1 }, null],
  ])("%s", async (_case, portsFile, lockFile, expected) => {
    write("ports.json", portsFile);
    write("hq.lock", lockFile);
    const locked = await lockedHq(dir, { identity });
    // The `&&` lets null through, so the cases without an HQ compare null with null.
    expect(locked && { pid: locked.pid, identity: locked.identity }).toEqual(expected);
    expect(await provenHqPid(dir, { identity })).toBe(expected?.identity === "same" ? pid : null);
    // "unknown" counts as running, because servingHq rules out only "other" and then finds this
    // test's own pid alive.
    const runs = expected !== null && expected.identity !== "other";
    // With no time to wait, the deadline has passed after the first look, so a running HQ gives
    // false without the 200 ms pause.
    expect(await hqStopped(dir, { identity, timeoutMs: 0 })).toBe(!runs);
  });

  test("an HQ of this computer is known although the computer's name has changed", async () => {
    write("ports.json", ports);
    write("hq.lock", { ...lock, computer: "as it was called before" });
    // The matching identity proves that the process runs here, which outweighs the foreign name.
    // Without an identity, as in the next line, the name decides.
    expect(await isLockedElsewhere(dir, { identity })).toBe(false);
    expect(await isLockedElsewhere(dir, { identity: async () => null })).toBe(true);
  });

  test("a lock from before the last boot proves nothing, unless only the clock was set", async () => {
    write("ports.json", ports);
    write("hq.lock", lock);
    // One second after the epoch, so the lock is older than any boot. That alone turns what would
    // be "other" and "unknown" into null below.
    utimesSync(join(dir, "hq.lock"), 1, 1);
    expect(await lockedHq(dir, { identity: async () => "someone else" })).toBeNull();
    expect(await lockedHq(dir, { identity: async () => null })).toBeNull();
    expect(await lockedHq(dir, { identity })).toMatchObject({ pid, identity: "same" });
  });
});

test("a process keeps its identity, whatever its name", async () => {
  expect(await getProcessIdentity(process.pid)).toBe(await getProcessIdentity(process.pid));
  expect(await getProcessIdentity(-1)).toBeNull();
  // The numbers 3 to 32, so that each field holds its own position in the stat line, after the pid
  // as 1 and the name as 2.
  const fields = Array.from({ length: 30 }, (_, index) => index + 3).join(" ");
  // The cut comes after the last parenthesis, so those in the name do no harm. The rest begins
  // with field 3, and its index 19 is field 22, the start time.
  expect(linuxIdentity(`7 (a) b) (c)) ${fields}`, "boot\n")).toBe("linux:boot:22");
});

test("two launches at once agree on the instance id, and a damaged one is replaced", async () => {
  const [one, other] = await Promise.all([
    readOrCreateHqInstanceId(dir),
    readOrCreateHqInstanceId(dir),
  ]);
  expect(one).toMatch(/^[0-9a-f]{32}$/);
  expect(other).toBe(one);
  // Not 32 hex digits, so it has to be replaced. Reading it back below shows that the new id was
  // stored and not just returned.
  writeFileSync(join(dir, "hq-instance-id"), "no id");
  const next = await readOrCreateHqInstanceId(dir);
  expect(next).toMatch(/^[0-9a-f]{32}$/);
  expect(await readHqInstanceId(dir)).toBe(next);
});

test("an HQ is found by its folder and its instance id together", async () => {
  // `argv0` is what `ps` prints as the command, so the "ü" shows whether the locale is right.
  // `detached` makes the child the leader of its own group, hence a `pgid` equal to its pid.
  const child = spawn("sleep", ["30"], { detached: true, argv0: "/home/jürgen/sleep" });
  const [line] = await listProcessCommandLines(child.pid);
  expect(line).toEqual({ pid: child.pid, args: "/home/jürgen/sleep 30" });
  const row = (await listProcessTable()).find(({ pid }) => pid === child.pid);
  expect(row).toMatchObject({ ppid: process.pid, pgid: child.pid });
  child.kill();

  // Each row's index serves as its pid. Row 1 fails because a space must follow the folder, and
  // "/h/one-more" goes on; row 2 fails by its instance id.
  const rows = [
    "node index.js --hq-instance abc --data-dir /h/one",
    "node index.js --hq-instance abc --data-dir /h/one-more",
    "node index.js --hq-instance xyz --data-dir /h/one",
  ].map((args, pid) => ({ pid, args }));
  expect(commandLineHqPids(rows, "/h/one", ["abc", "def"])).toEqual([0]);
  expect(commandLineHqPids(rows, "/h/one", [])).toEqual([]);
});

test("a port is taken while anything listens there", async () => {
  // Port 0 lets the system choose a free one, so the test can't collide with another program.
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  expect(await isPortFree(port)).toBe(false);
  // Closing must have finished before the second look, or the port could still be taken.
  await new Promise((resolve) => server.close(resolve));
  expect(await isPortFree(port)).toBe(true);
});

test("fixed ports", () => {
  const read = (management?: string, channel?: string) =>
    resolveGatewayPorts({
      KM_GATEWAY_MANAGEMENT_PORT: management,
      KM_GATEWAY_CHANNEL_PORT: channel,
    });
  // Spaces around a number are ignored, and a blank value counts as not set.
  expect(read(" 4000 ", " ")).toEqual({ management: 4000 });
  expect(read(undefined, "4001")).toEqual({ channel: 4001 });
  expect(() => read("4000", "4000")).toThrow("must differ");
  expect(() => read("65536")).toThrow(
    'KM_GATEWAY_MANAGEMENT_PORT must be an integer between 1 and 65535, got "65536"',
  );
});

// Account 201 isn't counted as a person while 502 is, and "me" is left out by name. A listing
// without a usable line counts as someone else being there.
test.each([
  ["system accounts and oneself", "_www 70\nroot 0\nnobody -2\nhelper 201\nme 501", false],
  ["someone else", "me 501\nana 502", true],
  ["a listing that can't be read", "\n", true],
])("other users: %s", (_case, listing, expected) => {
  expect(listsOtherUser(listing, "me")).toBe(expected);
});

// Parts compare as numbers: as text, "1.10.0" would come before "1.9.0".
test.each([
  ["v1.2.0", "1.2.0", "same"],
  ["1.2.0-beta.1", "1.2.0", "older"],
  ["1.10.0", "1.9.0", "newer"],
  ["latest", "1.2.0", "unknown"],
  ["1.2.0", null, "unknown"],
])("an HQ %s beside the shipped %s is %s", (running, shipped, relation) => {
  expect(compareHqVersions(running, shipped)).toBe(relation);
});

test("the HQ inherits no runtime option, which Windows takes in any case", () => {
  const env = { Path: "C:\\Windows", NODE_OPTIONS: "--a", Node_Path: "C:\\x" };
  // On Windows "Node_Path" is the same variable as NODE_PATH and goes; on Linux it is a different
  // one and stays.
  expect(hqChildEnv(env, "win32")).toEqual({ Path: env.Path });
  expect(hqChildEnv(env, "linux")).toEqual({ Path: env.Path, Node_Path: env.Node_Path });
});

test("an old runtime on the search path starts the HQ without the inspector guard", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const spawned: unknown[] = [];
  const start = (isPackaged: boolean) => {
    const spawnHq = makePackagedSpawner({
      isPackaged,
      resourcesPath: "/app",
      // Plays a runtime that rejects the option, whatever node this machine has.
      acceptsGuard: () => false,
      spawn: (command, args) => {
        spawned.push([command, ...args]);
        return spawn("true");
      },
    });
    // Both launches share one spawner, which remembers the refusal; that is why a single warning
    // is expected.
    for (const _ of [1, 2]) spawnHq("node", ["--disable-sigusr1", "hq.js"], {});
  };
  start(false);
  // `splice(0)` also empties the list, so the packaged launch's first entry is at index 0 again.
  expect(spawned.splice(0)).toEqual([
    ["node", "hq.js"],
    ["node", "hq.js"],
  ]);
  expect(warn).toHaveBeenCalledOnce();
  start(true);
  // The packaged spawner never asks `acceptsGuard`, so the option stays although the answer here
  // would be no.
  expect(spawned[0]).toEqual(["/app/runtime/bin/node", "--disable-sigusr1", "hq.js"]);
});
