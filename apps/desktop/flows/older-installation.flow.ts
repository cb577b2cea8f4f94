import { once } from "node:events";
import { globSync, readdirSync, readFileSync, statSync } from "node:fs";
import { cp, mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { newHome, startApp, startAppProcess } from "./support/app.ts";
import { endHqs, runningHqs } from "./support/hq-processes.ts";
import { killedAfterChanges } from "./support/main-process-preload.ts";

/** Nothing names a folder, as on a user's computer. */
const env = { KM_DATA_DIR: "", XDG_DATA_HOME: "", XDG_CONFIG_HOME: "" };

const IN_MEMORY = "/dev/shm";
const ANOTHER_DISK = statSync(tmpdir()).dev === statSync(IN_MEMORY).dev ? "/var/tmp" : IN_MEMORY;

async function homeWith(files: (folder: string) => Record<string, unknown>) {
  const home = await newHome();
  onTestFinished(() => endHqs(home.folder));
  for (const [name, content] of Object.entries(files(home.folder))) {
    const path = join(home.folder, name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, typeof content === "string" ? content : JSON.stringify(content));
  }
  return home;
}

const agentsIn = (workspace: string) => [
  {
    id: "5b7e1c1e-3a53-4c59-9f0e-0d6f4f0a1b2c",
    name: "Greta",
    status: "active",
    registeredAt: "2025-01-01T00:00:00.000Z",
    config: { model: "anthropic/claude-opus-4.5", systemPrompt: "", tools: [], workspace },
  },
];

const settings = { setupCompletedAt: "2025-01-01T00:00:00.000Z", closeSheetSeen: true };

async function oldHq() {
  const server = createServer((_request, answer) => answer.end("{}")).listen(0, "127.0.0.1");
  await once(server, "listening");
  const quit = () => new Promise<void>((resolve) => server.close(() => resolve()));
  onTestFinished(quit);
  return { port: (server.address() as AddressInfo).port, quit };
}

test.each([
  ["the launch", []],
  // Each of them gets this many changes further, and is then killed.
  ["launches that were killed on the way", [1, 4, 3, 1, 3, 4]],
])("the data of the very first versions is all there after %s", async (_case, killedAfter) => {
  const { port, quit } = await oldHq();
  await quit();
  const home = await homeWith((folder) => ({
    ".local/share/zelk-gateway/agents.json": agentsIn(join(folder, "zelk-workspaces/greta")),
    ".local/share/zelk/settings.json": settings,
    ".local/share/zelk/gateway-state.json": { port },
    ".local/share/zelk/logs/km.log": "the old application\n",
    ".local/share/zelk/logs/gateway.log": "the old HQ\n",
    "zelk-workspaces/greta/notes.md": "Buy milk",
  }));
  const read = (...names: string[]) => readFileSync(join(home.folder, ...names), "utf8");
  for (const changes of killedAfter) {
    const killed = await startAppProcess({ home, env: { ...env, ...killedAfterChanges(changes) } });
    expect(await killed.exited).toBeNull();
    await killed.end();
    expect(globSync(".orvanta/*/hq.json", { cwd: home.folder })).toEqual([]);
  }
  const { page, api } = await startApp({ home, env });
  await page.getByRole("navigation", { name: "Main" }).getByText("Greta").first().waitFor();

  const saved = JSON.parse(read(".orvanta/desktop/settings.json"));
  expect(saved).toMatchObject(settings);
  const hq = join(".orvanta", saved.activeHqId);
  const [greta] = await api.agentsList();
  expect(greta?.config?.workspace).toBe(join(home.folder, hq, "workspaces/greta"));
  expect(read(hq, "workspaces/greta/notes.md")).toBe("Buy milk");
  expect(read(hq, "logs/hq.log")).toMatch(/^the old HQ\n/);
  expect(read(".orvanta/desktop/km.log")).toMatch(/^the old application\n.*moved ~\/.zelk to/s);
  expect(read(".zelk/MOVED-TO-ORVANTA.txt")).toContain(`moved to ${join(home.folder, hq)} on `);
});

test("nothing moves from under an older HQ, and once it is gone one click is enough", async () => {
  const { port, quit } = await oldHq();
  const home = await homeWith((folder) => ({
    ".zelk/gateway/agents.json": agentsIn(join(folder, ".zelk/workspaces/greta")),
    ".zelk/desktop/settings.json": settings,
    ".zelk/desktop/gateway-state.json": { port },
    ".zelk/workspaces/greta/notes.md": "Buy milk",
  }));
  const list = (pattern: string) => globSync(pattern, { cwd: home.folder }).toSorted();
  const before = list(".zelk/**");
  const { page, api, control } = await startApp({ home, env });

  expect(await page.getByRole("alert").textContent()).toMatch(
    /^Reason: An older orvanta HQ is still running. Quit it/,
  );
  expect(list(".zelk/**")).toEqual(before);
  expect(list(".orvanta/*")).toEqual([".orvanta/desktop"]);
  await page.getByRole("button", { name: "Show the log" }).click();
  await expect.poll(control.opened).toMatchObject([{ target: expect.stringContaining("km.log") }]);
  // The application's own settings file is there first.
  await api.accountSignedIn("ada@example.test", false, { sessionId: "s", orgId: "o" });

  await quit();
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("navigation", { name: "Main" }).getByText("Greta").first().waitFor();
  expect(runningHqs(home.folder)).toHaveLength(1);
  expect(list(".zelk/*")).toEqual([".zelk/MOVED-TO-ORVANTA.txt"]);
  const saved = readFileSync(join(home.folder, ".orvanta/desktop/settings.json"), "utf8");
  expect(JSON.parse(saved)).toMatchObject({ ...settings, accountEmail: "ada@example.test" });
});

test("a legacy home on another disk moves whole, and nothing written there later comes after", async () => {
  const { port, quit } = await oldHq();
  await quit();
  const home = await homeWith((folder) => ({
    ".zelk/gateway/agents.json": agentsIn(join(folder, ".zelk/workspaces/greta")),
    ".zelk/desktop/settings.json": settings,
    ".zelk/desktop/gateway-state.json": { port },
    ".zelk/workspaces/greta/notes.md": "Buy milk",
  }));
  const legacy = join(home.folder, ".zelk");
  const otherDisk = await mkdtemp(join(ANOTHER_DISK, "orvanta-flow-"));
  onTestFinished(() => rm(otherDisk, { recursive: true }));
  await cp(legacy, otherDisk, { recursive: true });
  await rm(legacy, { recursive: true });
  await symlink(otherDisk, legacy);

  for (const changes of [2, 3]) {
    const killed = await startAppProcess({ home, env: { ...env, ...killedAfterChanges(changes) } });
    expect(await killed.exited).toBeNull();
    await killed.end();
    expect(readFileSync(join(legacy, "MOVED-TO-ORVANTA.txt"), "utf8")).toContain("is being moved");
  }
  const first = await startApp({ home, env });
  await first.page.getByRole("navigation", { name: "Main" }).getByText("Greta").first().waitFor();
  const [greta] = await first.api.agentsList();
  const notes = join(greta?.config?.workspace ?? "", "notes.md");
  expect(notes).toContain(join(home.folder, ".orvanta"));
  expect(readFileSync(notes, "utf8")).toBe("Buy milk");
  expect(readdirSync(legacy)).toEqual(["MOVED-TO-ORVANTA.txt"]);
  await first.end();

  await mkdir(join(legacy, "gateway"));
  await writeFile(join(legacy, "gateway/agents.json"), "[]");
  const later = await startApp({ home, env });
  await later.page.getByRole("navigation", { name: "Main" }).getByText("Greta").first().waitFor();
  expect(readdirSync(join(legacy, "gateway"))).toEqual(["agents.json"]);
});

test("data of the very first versions that can't move is no reason to begin anew", async () => {
  const home = await homeWith((folder) => ({
    ".local/share/zelk-gateway/agents.json": agentsIn(join(folder, "zelk-workspaces/greta")),
    ".local/share/zelk/settings.json": settings,
    ".zelk": "in the way",
  }));
  const { page } = await startApp({ home, env });
  expect(await page.getByRole("alert").textContent()).toMatch(
    /^Reason: orvanta could not move your data from .*zelk-gateway to ~\/\.zelk: /,
  );
  await rm(join(home.folder, ".zelk"));
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("navigation", { name: "Main" }).getByText("Greta").first().waitFor();
});
