import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { startKeyringSession } from "../../../../../../tools/system/keyring-session.ts";
import { writeDesktopState } from "../data-home/desktop-state.ts";
import { defaultProcessKiller } from "../process/signals.ts";
import { defaultProcessSpawner } from "../process/spawner.ts";
import {
  createTestInstallation,
  HQ_VERSION,
  type TestInstallation,
} from "../testing/test-installation.ts";

let stopKeyring: () => Promise<void>;
beforeAll(async () => {
  stopKeyring = await startKeyringSession();
});
afterAll(() => stopKeyring());

const installations: TestInstallation[] = [];
function install(prelude?: string): TestInstallation {
  const installation = createTestInstallation(prelude);
  installations.push(installation);
  return installation;
}
afterEach(async () => {
  await Promise.all(installations.splice(0).map((one) => one.remove()));
});

test("an HQ outlives the application and is adopted by the next launch", async () => {
  const app = install();
  const first = app.launch();
  const [client, sameClient] = await Promise.all([first.ensureRunning(), first.ensureRunning()]);
  expect(sameClient).toBe(client);
  const { pid } = await app.running();

  const next = app.launch();
  expect(await next.getClient()).toMatchObject({ baseUrl: client.baseUrl });
  expect(await (await next.ensureRunning()).listAgents()).toBeInstanceOf(Array);
  expect((await app.running()).pid).toBe(pid);
  expect(app.read("logs/hq.log").match(/--- HQ starting/g)).toHaveLength(1);
  expect(next.versionStatus).toMatchObject({ relation: "same", updated: false });
});

test("no bearer and no runtime option of the application reaches the HQ's environment", async () => {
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

test("an HQ that ignores every request to stop is killed with its tools", async () => {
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

  const began = Date.now();
  await supervisor.stop();
  expect(Date.now() - began).toBeLessThan(10_000);
  expect([pid, tool].filter(defaultProcessKiller.isAlive)).toEqual([]);
  await expect(app.running()).rejects.toThrow();
}, 15_000);

test("a stranger on the recorded port is never signalled", async () => {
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
  await expect(supervisor.restart()).rejects.toThrow(
    `The HQ (pid ${process.ppid}) does not answer. Quit orvanta, then try again.`,
  );
  await supervisor.stop();
  expect(app.signals).toEqual([]);
  stranger.close();
});

test("an HQ older than the shipped one is replaced and keeps its bearers", async () => {
  const app = install();
  app.play({ http: [{ route: "GET /health", change: { version: "0.0.9" } }] });
  await app.launch({ bundledHqVersion: "0.0.9" }).ensureRunning();
  const older = await app.running();
  const bearer = await app.keychain.getGatewayToken(app.folder.hqId);

  const onHqUpdated = vi.fn();
  const updated = app.launch({
    onHqUpdated,
    spawn(command, args, options) {
      app.play({});
      return defaultProcessSpawner(command, args, options);
    },
  });
  const client = await updated.ensureRunning();
  expect(await client.health()).toMatchObject({ version: HQ_VERSION });
  expect((await app.running()).pid).not.toBe(older.pid);
  expect(defaultProcessKiller.isAlive(older.pid)).toBe(false);
  expect(await app.keychain.getGatewayToken(app.folder.hqId)).toBe(bearer);
  expect(onHqUpdated).toHaveBeenCalledWith({
    hqId: app.folder.hqId,
    previousVersion: "0.0.9",
    version: HQ_VERSION,
  });
  await updated.ensureRunning();
  expect(updated.versionStatus).toMatchObject({ relation: "same", updated: true });
});

test("a frozen HQ is never doubled", async () => {
  const app = install();
  await app.launch().ensureRunning();
  const { pid } = await app.running();
  process.kill(pid, "SIGSTOP");
  const next = app.launch();
  await expect(next.ensureRunning()).rejects.toThrow("The HQ does not answer yet. Try again.");
  process.kill(pid, "SIGCONT");
  await next.ensureRunning();
  expect((await app.running()).pid).toBe(pid);
}, 20_000);
