import { once } from "node:events";
import {
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, test as base, beforeAll, describe, expect, vi } from "vitest";
import { startKeyringSession } from "../../../../../../tools/system/keyring-session.ts";
import { KeychainTimeoutError } from "../../lib/failures.ts";
import { hasDesktopState, writeDesktopState } from "../data-home/desktop-state.ts";
import type { KeychainStore } from "../keychain/keychain-store.ts";
import { defaultProcessKiller } from "../process/signals.ts";
import { defaultProcessSpawner, type Spawner } from "../process/spawner.ts";
import { createSecretStoreLock } from "../secrets/secret-store-lock.ts";
import { createStartGate } from "../start-gate.ts";
import {
  createTestInstallation,
  HQ_VERSION,
  type TestInstallation,
} from "../testing/test-installation.ts";
import { createLocalHq } from "./local-hq.ts";
import { HqOperationStoppedError } from "./operation.ts";
import { describeHqStartError } from "./start-error.ts";

let stopKeyring: () => Promise<void>;
beforeAll(async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  stopKeyring = await startKeyringSession();
});
afterAll(() => stopKeyring());

// Every test runs real HQ processes and mostly waits for them, so they run side by side.
// The start of one test must therefore not wipe the calls that another has recorded, and
// `expect.poll` fails when another one has just ended: it asks which test is running.
vi.setConfig({ clearMocks: false });
const test = base.extend<{ install: (prelude?: string) => TestInstallation }>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the needed fixtures from it
  install: async ({}, use) => {
    const installations: TestInstallation[] = [];
    await use((prelude) => {
      const installation = createTestInstallation(prelude);
      installations.push(installation);
      return installation;
    });
    await Promise.all(installations.map((one) => one.remove()));
  },
}).concurrent;

test("an HQ outlives the application and is adopted by the next launch", async ({ install }) => {
  const app = install();
  const first = app.launch();
  const [client, sameClient] = await Promise.all([first.ensureRunning(), first.ensureRunning()]);
  expect(sameClient).toBe(client);
  const { pid } = await app.running();
  const record = () => statSync(join(app.folder.dir, "desktop-state.json")).ino;
  const known = record();

  const next = app.launch();
  expect(await next.getClient()).toMatchObject({
    access: { managementBaseUrl: client.access.managementBaseUrl },
  });
  expect(await (await next.ensureRunning()).listAgents()).toBeInstanceOf(Array);
  expect((await app.running()).pid).toBe(pid);
  // A write that isn't needed would fail on a full disk.
  expect(record()).toBe(known);
  expect(app.read("logs/hq.log").match(/--- HQ starting/g)).toHaveLength(1);
  expect(next.versionStatus).toMatchObject({ relation: "same", updated: false });
});

test("an HQ that still starts when the application is quit serves the next launch", async ({
  install,
}) => {
  // The earlier one serves only once the later one has been launched, which then finds it at work.
  const app = install(`
    import { existsSync, writeFileSync } from "node:fs";
    const file = (name) => process.argv.at(-1) + "/" + name;
    const [own, awaited] = existsSync(file("first")) ? ["second", "ports.json"] : ["first", "second"];
    writeFileSync(file(own), "");
    while (!existsSync(file(awaited))) await new Promise((resolve) => setTimeout(resolve, 20));
  `);
  const earlier = app.launch().ensureRunning();
  await vi.waitFor(() => app.read("first"), 20_000);
  expect(await (await app.launch().ensureRunning()).listAgents()).toBeInstanceOf(Array);
  await earlier;
  expect(app.read("logs/hq.log")).toContain("another HQ runs in this folder");
});

test("an HQ that has just proven itself is asked again only after its end", async ({ install }) => {
  const app = install();
  const supervisor = app.launch();
  await supervisor.ensureRunning();
  const before = app.read("requests.jsonl");
  for (let call = 0; call < 5; call += 1) await supervisor.ensureRunning();
  expect(app.read("requests.jsonl")).toBe(before);

  const { pid } = await app.running();
  process.kill(pid, "SIGKILL");
  await vi.waitFor(() => expect(defaultProcessKiller.isAlive(pid)).toBe(false), 20_000);
  expect(await (await supervisor.ensureRunning()).listAgents()).toBeInstanceOf(Array);
  await supervisor.stop();
  expect(await (await supervisor.ensureRunning()).listAgents()).toBeInstanceOf(Array);
});

test("no bearer and no runtime option of the application reaches the HQ's environment", async ({
  install,
}) => {
  vi.stubEnv("ORVANTA_HQ_TOKEN", "leaked-bearer");
  vi.stubEnv("NODE_OPTIONS", "--no-warnings");
  vi.stubEnv("DYLD_INSERT_LIBRARIES", "/tmp/evil.dylib");
  vi.stubEnv("dyld_lowercase", "passes");
  const app = install();
  await app.launch().ensureRunning();
  vi.unstubAllEnvs();

  const { pid } = await app.running();
  const environment = readFileSync(`/proc/${pid}/environ`, "utf8");
  expect(environment).not.toMatch(/ORVANTA_HQ_TOKEN|NODE_OPTIONS|DYLD_|leaked-bearer/);
  expect(environment).toContain("dyld_lowercase=passes");
  const visible = environment + readFileSync(`/proc/${pid}/cmdline`, "utf8");
  const { hqId } = app.folder;
  for (const bearer of [
    await app.keychain.getGatewayToken(hqId),
    await app.keychain.getChatToken(hqId),
  ]) {
    expect(bearer).toMatch(/^[\w-]{43}$/);
    expect(visible + app.read("logs/hq.log")).not.toContain(bearer);
  }
  expect(app.read("logs/hq.log")).toContain("bearers on fd 3: management, chat ---");
});

test("an HQ that ignores every request to stop is killed with its tools", async ({ install }) => {
  const app = install(`
    import { spawn } from "node:child_process";
    import { writeFileSync } from "node:fs";
    const tool = spawn("sleep", ["60"], { detached: true, stdio: "ignore" });
    writeFileSync(process.argv.at(-1) + "/tool.pid", String(tool.pid));
  `);
  app.play({ process: { ignoreShutdown: true } });
  const supervisor = app.launch();
  await supervisor.ensureRunning();
  const { pid } = await app.running();
  const tool = Number(app.read("tool.pid"));
  expect(defaultProcessKiller.isAlive(tool)).toBe(true);

  await supervisor.stop();
  expect(app.signals).toEqual([
    [pid, "SIGTERM"],
    [pid, "SIGKILL"],
    [-tool, "SIGKILL"],
  ]);
  expect([pid, tool].filter(defaultProcessKiller.isAlive)).toEqual([]);
  await expect(app.running()).rejects.toThrow();
});

test("where every signal kills, an HQ that agrees to stop ends by itself", async ({ install }) => {
  const app = install();
  const signal = vi.fn();
  const killer = { ...defaultProcessKiller, everySignalKills: true, signal };
  const supervisor = app.launch({ killer });
  await supervisor.ensureRunning();
  const { pid } = await app.running();
  await supervisor.stop();
  expect(signal).not.toHaveBeenCalled();
  expect(defaultProcessKiller.isAlive(pid)).toBe(false);
});

test("a stranger on the recorded port is never signalled", async ({ install }) => {
  const app = install();
  const stranger = createServer((_request, response) => {
    response.end(JSON.stringify({ startedAt: "another start", pid: process.pid }));
  }).listen(0, "127.0.0.1");
  await once(stranger, "listening");
  const { port } = stranger.address() as AddressInfo;
  const { hqId, dir } = app.folder;
  const record = { hqId, pid: process.ppid, startedAt: "our start", port, channelPort: 1 };
  await writeDesktopState(dir, record);

  const supervisor = app.launch();
  await supervisor.stop();
  await supervisor.restart();
  expect(app.signals).toEqual([]);
  stranger.close();
});

test("whoever takes the ports of an ended HQ gets no key and names no process to end", async ({
  install,
}) => {
  const app = install();
  const supervisor = app.launch();
  const client = await supervisor.ensureRunning();
  const { pid, startedAt, managementPort } = await app.running();
  process.kill(pid, "SIGKILL");
  await vi.waitFor(() => expect(defaultProcessKiller.isAlive(pid)).toBe(false), 20_000);

  const keys: string[] = [];
  const stranger = createServer(({ headers }, response) => {
    if (headers.authorization) keys.push(headers.authorization);
    response.end(JSON.stringify({ startedAt, pid: process.pid }));
  });
  // The port may be free a little later than the process id.
  await vi.waitFor(() => once(stranger.listen(managementPort, "127.0.0.1"), "listening"), 10_000);
  await expect(client.listAgents()).rejects.toThrow("HQ is not reachable.");
  expect(await supervisor.getClient()).toBeNull();
  await supervisor.restart();
  expect((await app.running()).managementPort).not.toBe(managementPort);
  expect([keys, app.signals]).toEqual([[], []]);
  stranger.close();
});

test("an HQ older than the shipped one is replaced once it is idle, and keeps its bearers", async ({
  install,
}) => {
  const app = install();
  const isOlder = { route: "GET /health", change: { version: "0.0.9" } };
  const execution = { activeCanonicalTurns: 1, activeLegacyTurns: 0 };
  const isAtWork = { route: "GET /runtime/status", change: { execution } };
  // The computer may be busy too.
  app.play({ http: [isOlder, { ...isAtWork, delayMs: 2500, times: 1 }, isAtWork] });
  await app.launch({ bundledHqVersion: "0.0.9" }).ensureRunning();
  const older = await app.running();
  await (await app.launch().ensureRunning()).listAgents();
  expect((await app.running()).pid).toBe(older.pid);
  app.play({ http: [isOlder] });
  const bearer = await app.keychain.getGatewayToken(app.folder.hqId);

  const onHqUpdated = vi.fn();
  const olderRuns: boolean[] = [];
  const updated = app.launch({
    onHqUpdated,
    spawn(command, args, options) {
      olderRuns.push(defaultProcessKiller.isAlive(older.pid));
      app.play({});
      return defaultProcessSpawner(command, args, options);
    },
  });
  const client = await updated.ensureRunning();
  expect(await client.health()).toMatchObject({ version: HQ_VERSION });
  expect((await app.running()).pid).not.toBe(older.pid);
  expect(olderRuns).toEqual([false]);
  expect(await app.keychain.getGatewayToken(app.folder.hqId)).toBe(bearer);
  expect(onHqUpdated).toHaveBeenCalledOnce();
  await updated.ensureRunning();
  expect(updated.versionStatus).toMatchObject({ relation: "same", updated: true });
});

test("an HQ that was built anew takes over at the next launch, though its version is the same", async ({
  install,
}) => {
  const app = install();
  await app.launch().ensureRunning();
  const { pid } = await app.running();
  const updated = app.launch({ bundledHqBuild: Promise.resolve("built since") });
  await updated.ensureRunning();
  expect((await app.running()).pid).not.toBe(pid);
  expect(updated.versionStatus).toMatchObject({ relation: "same", updated: true });
});

test("an update that fails holds the HQ back until a restart", async ({ install }) => {
  const app = install();
  app.play({ http: [{ route: "GET /health", change: { version: "0.0.9" } }] });
  await app.launch({ bundledHqVersion: "0.0.9" }).ensureRunning();
  const supervisor = app.launch();
  await expect(supervisor.ensureRunning()).rejects.toThrow(
    "The restarted HQ did not report the expected software version.",
  );
  await expect(supervisor.ensureRunning()).rejects.toThrow(
    "The HQ update could not be verified. Restart HQ to try again.",
  );
  app.play({});
  await supervisor.restart();
  expect(supervisor.versionStatus).toMatchObject({ relation: "same" });
});

test("an HQ that doesn't come back from an update or a restart is found gone", async ({
  install,
}) => {
  const app = install();
  const http = [{ route: "GET /health", change: { version: "0.0.9" } }];
  app.play({ http });
  await app.launch({ bundledHqVersion: "0.0.9" }).ensureRunning();
  app.play({ http, process: { exitCode: 1 } });
  let program = "node";
  const supervisor = app.launch({
    spawn: (_command, args, options) => defaultProcessSpawner(program, args, options),
  });
  await expect(supervisor.ensureRunning()).rejects.toThrow("The HQ could not be updated.");
  expect(await supervisor.localHqGone()).toBe(true);
  // Else an older version's set-up would begin anew.
  expect(hasDesktopState(app.folder.dir)).toBe(true);

  app.play({});
  await supervisor.ensureRunning();
  expect(await supervisor.localHqGone()).toBe(false);
  program = "node-that-is-being-installed";
  await expect(supervisor.restart()).rejects.toThrow("The HQ's program is damaged.");
  expect(await supervisor.localHqGone()).toBe(true);
});

test("an older HQ goes on serving while the keychain doesn't answer", async ({ install }) => {
  const app = install();
  app.play({ http: [{ route: "GET /health", change: { version: "0.0.9" } }] });
  await app.launch({ bundledHqVersion: "0.0.9" }).ensureRunning();
  const getChatToken = async () => {
    throw new KeychainTimeoutError("gateway-chat-token", 15_000);
  };
  const supervisor = app.launch({ keychain: { ...app.keychain, getChatToken } });
  await (await supervisor.ensureRunning()).listAgents();
  expect(supervisor.waitingForKeychain).toBe(true);
  await expect(supervisor.restart()).rejects.toThrow("did not answer");
  expect(app.signals).toEqual([]);
});

test("an older HQ goes on serving after an update that couldn't begin", async ({ install }) => {
  const app = install();
  app.play({ http: [{ route: "GET /health", change: { version: "0.0.9" } }] });
  await app.launch({ bundledHqVersion: "0.0.9" }).ensureRunning();
  const { pid } = await app.running();
  const getChatToken = vi.fn().mockRejectedValue(new Error("The keychain is locked"));
  const isAlive = vi.fn(defaultProcessKiller.isAlive);
  const supervisor = app.launch({
    keychain: { ...app.keychain, getChatToken },
    killer: { ...defaultProcessKiller, isAlive },
  });
  await supervisor.ensureRunning();
  // So that it has to prove itself once more.
  isAlive.mockReturnValueOnce(false);
  await (await supervisor.ensureRunning()).listAgents();
  expect(getChatToken).toHaveBeenCalledOnce();
  expect((await app.running()).pid).toBe(pid);
});

test.for([
  ["SIGSTOP", "goes on serving"],
  ["SIGKILL", "gives way to the shipped one"],
] as const)("an older HQ that gets %s just before its update %s", async ([signal], { install }) => {
  const app = install();
  app.play({ http: [{ route: "GET /health", change: { version: "0.0.9" } }] });
  await app.launch({ bundledHqVersion: "0.0.9" }).ensureRunning();
  const { pid } = await app.running();
  const getChatToken = async (hqId: string) => {
    app.play({});
    process.kill(pid, signal);
    return app.keychain.getChatToken(hqId);
  };
  const supervisor = app.launch({ keychain: { ...app.keychain, getChatToken } });
  const client = await supervisor.ensureRunning();
  if (signal === "SIGSTOP") process.kill(pid, "SIGCONT");
  expect(await client.listAgents()).toBeInstanceOf(Array);
  expect((await app.running()).pid === pid).toBe(signal === "SIGSTOP");
  expect(app.signals).toEqual([]);
});

test("a frozen HQ is never doubled, and ended only for somebody who wants that", async ({
  install,
}) => {
  const app = install();
  await app.launch().ensureRunning();
  const { pid } = await app.running();
  process.kill(pid, "SIGSTOP");
  const next = app.launch();
  const silence = "The HQ does not answer yet. Try again.";
  await expect(next.ensureRunning()).rejects.toThrow(silence);
  await expect(next.restart()).rejects.toThrow(silence);
  process.kill(pid, "SIGCONT");
  await next.ensureRunning();
  expect((await app.running()).pid).toBe(pid);

  process.kill(pid, "SIGSTOP");
  await next.restart("ended");
  expect((await app.running()).pid).not.toBe(pid);
  expect(defaultProcessKiller.isAlive(pid)).toBe(false);
});

test("an HQ that answers late on a busy computer is waited for", async ({ install }) => {
  const app = install();
  const isLate = { http: [{ route: "GET /agents", delayMs: 2500, times: 1 }] };
  app.play(isLate);
  await app.launch().ensureRunning();
  const { pid } = await app.running();
  app.play(isLate);
  await app.launch().ensureRunning();
  expect((await app.running()).pid).toBe(pid);
});

test("a stop ends a start that is under way, and a later start works", async ({ install }) => {
  const app = install();
  app.play({ process: { startDelayMs: 60_000 } });
  const onHqExited = vi.fn();
  const supervisor = app.launch({ onHqExited });
  const starting = supervisor.ensureRunning().catch((error: Error) => error);
  await vi.waitFor(() => expect(app.read("logs/hq.log")).toContain("HQ starting"), 20_000);
  await supervisor.stop();
  expect(await starting).toMatchObject({
    message: expect.stringMatching(/was cancelled because the HQ was stopped/),
  });
  const ended = app.signals.map(([pid]) => pid);
  expect(ended.filter(defaultProcessKiller.isAlive)).toEqual([]);
  expect(await supervisor.localHqGone()).toBe(false);

  app.play({});
  await supervisor.ensureRunning();
  expect(ended).not.toContain((await app.running()).pid);
  expect(onHqExited).not.toHaveBeenCalled();
});

test("no HQ starts after a stop, wherever the start was", async ({ install }) => {
  const steps = ["getGatewayToken", "getChatToken", "setGatewayToken", "setChatToken"] as const;
  await Promise.all(
    steps.map(async (step) => {
      const app = install();
      const spawn = vi.fn(defaultProcessSpawner);
      const stopped = Promise.withResolvers<void>();
      const keychain = {
        ...app.keychain,
        async [step](...args: [string, never]) {
          supervisor.stop().then(stopped.resolve, stopped.reject);
          return app.keychain[step](...args);
        },
      } as KeychainStore;
      const supervisor = app.launch({ keychain, spawn });
      await expect(supervisor.ensureRunning()).rejects.toThrow(HqOperationStoppedError);
      await stopped.promise;
      expect(spawn).not.toHaveBeenCalled();
    }),
  );
});

test("a start after a stop doesn't share the fate of one that still waits for the keychain", async ({
  install,
}) => {
  const app = install();
  const late = Promise.withResolvers<void>();
  const getGatewayToken = vi.fn(async (hqId: string) => {
    await late.promise;
    return app.keychain.getGatewayToken(hqId);
  });
  const supervisor = app.launch({ keychain: { ...app.keychain, getGatewayToken } });
  const stopped = supervisor.ensureRunning().catch((error: Error) => error);
  await vi.waitFor(() => expect(getGatewayToken).toHaveBeenCalled());
  await supervisor.stop();
  const next = supervisor.ensureRunning();
  late.resolve();
  expect(await (await next).listAgents()).toBeInstanceOf(Array);
  expect(await stopped).toBeInstanceOf(HqOperationStoppedError);
});

test("a stop reaches an HQ that lost its records", async ({ install }) => {
  const app = install();
  await app.launch().ensureRunning();
  const { pid } = await app.running();
  rmSync(join(app.folder.dir, "ports.json"));
  rmSync(join(app.folder.dir, "desktop-state.json"));
  await app.launch().stop();
  expect(defaultProcessKiller.isAlive(pid)).toBe(false);
});

test("a stop reaches an HQ whose folder was deleted", async ({ install }) => {
  const app = install();
  await app.launch().ensureRunning();
  const { pid } = await app.running();
  const next = app.launch();
  await next.ensureRunning();
  rmSync(app.folder.dir, { recursive: true });
  await next.stop();
  expect(defaultProcessKiller.isAlive(pid)).toBe(false);
});

test("only an HQ that ends by itself is reported, and one of an earlier launch is found gone", async ({
  install,
}) => {
  const app = install();
  const onHqExited = vi.fn();
  const supervisor = app.launch({ onHqExited });
  const bearer = await supervisor.ensureRunning().then(() => supervisor.getGatewayToken());
  const first = await app.running();
  await Promise.all([supervisor.restart(), supervisor.restart()]);
  const { pid } = await app.running();
  expect(pid).not.toBe(first.pid);
  expect(await supervisor.getGatewayToken()).toBe(bearer);
  expect(onHqExited).not.toHaveBeenCalled();

  const later = app.launch();
  expect(await later.localHqGone()).toBe(false);
  process.kill(pid, "SIGKILL");
  await vi.waitFor(() => expect(onHqExited).toHaveBeenCalledOnce(), 20_000);
  expect(onHqExited).toHaveBeenCalledWith({ pid, code: null, signal: "SIGKILL" });
  expect(await later.localHqGone()).toBe(true);
});

test("an HQ that runs is used, whatever it refuses", async ({ install }) => {
  const app = install();
  app.play({ http: [{ route: "GET /agents", status: 500, body: { error: "Disk full." } }] });
  await app.launch().ensureRunning();
  const { pid } = await app.running();
  // The refusal is said where the agents are asked for.
  await expect((await app.launch().ensureRunning()).listAgents()).rejects.toThrow("Disk full.");
  expect((await app.running()).pid).toBe(pid);
});

const startFailure = (error: unknown) => describeHqStartError(error).message;

describe("a start that can't succeed says why", () => {
  /** Runs in the HQ's process, before the HQ reads its folder. */
  const writing = (name: string, text: string) => `
    import { writeFileSync } from "node:fs";
    writeFileSync(process.argv.at(-1) + "/${name}", ${JSON.stringify(text)});
  `;

  test("the HQ's end, a missing runtime, a silent HQ", async ({ install }) => {
    const app = install();
    app.play({ process: { exitCode: 7 } });
    await expect(app.launch().ensureRunning()).rejects.toThrow(
      "The HQ stopped before it was ready.",
    );
    const spawn: Spawner = (_node, args, options) =>
      defaultProcessSpawner("no-such-runtime", args, options);
    await expect(app.launch({ spawn }).ensureRunning()).rejects.toThrow(
      "The HQ's program is damaged. Install orvanta again.",
    );
    app.play({ process: { startDelayMs: 60_000 } });
    await expect(app.launch({ startTimeoutMs: 1000 }).ensureRunning()).rejects.toThrow(
      "The HQ did not answer within 1 seconds.",
    );
  });

  /** As on a busy computer, where a process needs a while to end. */
  const endsSlowly = `
    import { closeSync } from "node:fs";
    closeSync(3);
    setTimeout(() => process.kill(process.pid, "SIGKILL"), 500);
    await new Promise(() => {});
  `;

  const withNewerDatabase = `
    import { DatabaseSync } from "node:sqlite";
    const database = new DatabaseSync(process.argv.at(-1) + "/hq.db");
    database.exec("PRAGMA user_version = 99");
    database.close();
  `;

  test.for([
    ["the memory is gone", endsSlowly, /^The HQ does not have enough memory/],
    ["its program was cut", "const cut = {", /^The HQ's program is damaged/],
    ["its database is torn", writing("hq.db", "torn ".repeat(1000)), /^The HQ can't read its data/],
    ["a newer HQ has used its folder", withNewerDatabase, /^A newer version of orvanta has used/],
    ["its agents are torn", writing("agents.json", "[{"), /^The HQ can't read its data/],
  ] as const)("%s", async ([, prelude, told], { install }) => {
    const failure = await install(prelude).launch().ensureRunning().catch(startFailure);
    expect(failure).toMatch(told);
  });

  test("a full disk, even if the HQ's last words found no room", async ({ install, skip }) => {
    // It refuses every write, as a full disk does.
    skip(!existsSync("/dev/full"));
    const full = "The disk is full. Free some space.";
    const failureOf = (app: TestInstallation) => app.launch().ensureRunning().catch(startFailure);
    const writes = `
      import { writeFileSync } from "node:fs";
      console.log("Much was said before.\\n".repeat(300));
      writeFileSync("/dev/full", "x");
    `;
    expect(await failureOf(install(writes))).toBe(full);

    const silent = install();
    silent.play({ process: { exitCode: 1 } });
    symlinkSync("/dev/full", join(silent.folder.dir, "write-trial"));
    expect(await failureOf(silent)).toBe(full);
    expect(await failureOf(silent)).toBe("The HQ stopped before it was ready.");
  });

  test("an HQ with another key, and a taken port", async ({ install }) => {
    const app = install();
    await app.launch().ensureRunning();
    const { channelPort } = await app.running();
    await app.keychain.setGatewayToken(app.folder.hqId, "another key");
    await expect(app.launch().ensureRunning()).rejects.toThrow(
      "Another orvanta HQ uses this folder with a different key. Quit it, then try again.",
    );
    for (const ports of [{ channel: channelPort }, { management: channelPort }]) {
      await expect(install().launch({ ports }).ensureRunning()).rejects.toThrow(
        `Another program uses port ${channelPort} on this Mac.`,
      );
    }
  });
});

test("an HQ whose folder was away keeps its key and is taken up again", async ({ install }) => {
  const app = install();
  const supervisor = app.launch();
  await supervisor.ensureRunning();
  const { pid } = await app.running();
  const { dir } = app.folder;
  renameSync(dir, `${dir}-moved`);
  const later = app.launch();
  await expect(later.ensureRunning()).rejects.toThrow(`Put it back at ${dir}, then try again.`);
  expect(await supervisor.localHqGone()).toBe(true);

  renameSync(`${dir}-moved`, dir);
  await later.ensureRunning();
  expect((await app.running()).pid).toBe(pid);
  expect(await supervisor.localHqGone()).toBe(false);
});

test("an HQ whose folder gave way to a backup doesn't go on beside the next one", async ({
  install,
}) => {
  const app = install();
  const { dir } = app.folder;
  const supervisor = app.launch();
  await supervisor.ensureRunning();
  await supervisor.stop();
  cpSync(dir, `${dir}-backup`, { recursive: true });
  await supervisor.ensureRunning();
  const { pid } = await app.running();

  rmSync(dir, { recursive: true });
  renameSync(`${dir}-backup`, dir);
  await (await app.launch().ensureRunning()).listAgents();
  expect((await app.running()).pid).not.toBe(pid);
  await vi.waitFor(() => expect(defaultProcessKiller.isAlive(pid)).toBe(false), 20_000);
  await app.running();
});

test.for([
  ["was removed", (lock: string) => rmSync(lock)],
  [
    "came from another computer",
    (lock: string) => writeFileSync(lock, '{"pid":1,"startedAt":"","computer":"b"}'),
  ],
] as const)("an HQ whose lock %s is found again", async ([, change], { install }) => {
  const app = install();
  const agent = { model: "", systemPrompt: "", tools: [] };
  await (await app.launch().ensureRunning()).createAgent({ ...agent, name: "Here I am" });
  const { pid } = await app.running();
  change(join(app.folder.dir, "hq.lock"));

  const agents = await (await app.launch().ensureRunning()).listAgents();
  expect(agents.map(({ name }) => name)).toContain("Here I am");
  const isAlone = async () =>
    (await app.running()).pid === pid || !defaultProcessKiller.isAlive(pid);
  await vi.waitFor(async () => expect(await isAlone()).toBe(true), 20_000);
});

test("a broken HQ is started again for who asks for that, not for every read", async ({
  install,
}) => {
  const app = install();
  app.play({ process: { exitCode: 7 } });
  const lock = createSecretStoreLock();
  const hq = createLocalHq(app.launch(), createStartGate(lock));
  const starts = () => app.read("logs/hq.log").match(/--- HQ starting/g)?.length;
  for (let reads = 0; reads < 3; reads += 1) {
    await expect(hq.client()).rejects.toThrow("The HQ stopped before it was ready.");
  }
  expect(starts()).toBe(1);
  await expect(hq.start()).rejects.toThrow("The HQ stopped before it was ready.");
  expect(starts()).toBe(2);
  expect(hq.stoppedFor()).toBe("The HQ stopped before it was ready.");
  app.play({});
  await hq.start();
  expect(hq.stoppedFor()).toBeNull();
  await (await hq.client())?.listAgents();
});

test("an HQ that was left is started only for somebody who asks for it", async ({ install }) => {
  const app = install();
  let isInUse = true;
  const hq = createLocalHq(app.launch(), createStartGate(createSecretStoreLock()), {
    isInUse: async () => isInUse,
  });
  expect(await hq.bringBack()).not.toBeNull();
  const { pid } = await app.running();
  isInUse = false;
  expect(await hq.renew()).toBeNull();
  expect((await app.running()).pid).toBe(pid);
  await app.launch().stop();
  expect(await hq.bringBack()).toBeNull();
  expect(await hq.running()).toBeNull();
  await hq.start();
  expect(await hq.running()).not.toBeNull();
});

test("after a refusal the keychain is asked again only for who starts the HQ", async ({
  install,
}) => {
  const app = install();
  await app.launch().ensureRunning();
  const getGatewayToken = vi.fn(app.keychain.getGatewayToken);
  const refused = new Error("Couldn't access platform storage: unlock prompt was dismissed");
  getGatewayToken.mockRejectedValueOnce(refused);
  const keychain = { ...app.keychain, getGatewayToken };
  const hq = createLocalHq(app.launch({ keychain }), createStartGate(createSecretStoreLock()));
  for (const ask of [hq.start, hq.bringBack, hq.client, hq.managementToken]) {
    await expect(ask()).rejects.toThrow("The keychain is locked.");
  }
  expect(getGatewayToken).toHaveBeenCalledOnce();
  await hq.start();
  expect(await hq.managementToken()).not.toBeNull();

  // The answer came so late that only a poll heard it. The HQ runs, and keeps its work.
  const ports = await hq.ports();
  getGatewayToken.mockRejectedValueOnce(refused);
  for (let poll = 0; poll < 2; poll += 1) await expect(hq.managementToken()).rejects.toThrow();
  expect(hq.stoppedFor()).toContain("The keychain is locked.");
  await hq.restartAnyway();
  expect([await hq.ports(), hq.stoppedFor()]).toEqual([ports, null]);
});

test("a keychain that doesn't answer holds the start and is reported", async ({ install }) => {
  const app = install();
  const onKeychainWait = vi.fn();
  const getGatewayToken = async () => {
    throw new KeychainTimeoutError("gateway-management-token", 15_000);
  };
  const keychain = { ...app.keychain, getGatewayToken };
  const supervisor = app.launch({ keychain, onKeychainWait });
  const failure = await supervisor.ensureRunning().catch((error: unknown) => error);
  expect(describeHqStartError(failure).message).toBe(
    "Your Mac did not answer the keychain request.",
  );
  expect(supervisor.waitingForKeychain).toBe(true);
  expect(onKeychainWait).toHaveBeenCalledOnce();
});

test("a long-lived chat token is replaced once, after the account has the new one", async ({
  install,
}) => {
  const app = install();
  const { hqId, dir } = app.folder;
  await app.keychain.setChatToken(hqId, "long-lived");
  const uploadChatToken = vi.fn(async () => false);
  const onChatTokenRotated = vi.fn(async () => undefined);
  const options = { chatTokenRotation: "always", uploadChatToken, onChatTokenRotated } as const;
  const supervisor = app.launch(options);
  await supervisor.ensureRunning();
  expect(await supervisor.getChatToken()).toBe("long-lived");
  expect(await supervisor.chatTokenRotationDue()).toBe(true);

  uploadChatToken.mockResolvedValue(true);
  app.play({ process: { exitCode: 1 } });
  await expect(supervisor.restart()).rejects.toThrow("stopped before it was ready");
  const fresh = await supervisor.getChatToken();
  expect(uploadChatToken).toHaveBeenLastCalledWith(fresh);
  expect(onChatTokenRotated).not.toHaveBeenCalled();

  app.play({});
  await supervisor.ensureRunning();
  expect(await supervisor.getChatToken()).toBe(fresh);
  expect(uploadChatToken).toHaveBeenCalledTimes(2);
  expect(onChatTokenRotated).toHaveBeenCalledOnce();
  expect(await supervisor.chatTokenRotationDue()).toBe(false);
  expect(readdirSync(dir)).not.toContain("hq-chat-token-switched");
});
