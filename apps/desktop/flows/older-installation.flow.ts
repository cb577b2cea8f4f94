import { once } from "node:events";
import { globSync, readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { newHome, startApp } from "./support/app.ts";
import { button } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { connect, relayEnv, startRemoteHq } from "./support/remote-hq.ts";
import { openSettings } from "./support/settings.ts";

/** Nothing names a folder, as on a user's computer. */
const env = { KM_DATA_DIR: "" };

async function homeWith(files: (folder: string) => Record<string, unknown>) {
  const home = await newHome();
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

async function homeOfRunningHq() {
  const { port, quit } = await oldHq();
  const home = await homeWith((folder) => ({
    ".zelk/gateway/agents.json": agentsIn(join(folder, ".zelk/workspaces/greta")),
    ".zelk/desktop/settings.json": settings,
    ".zelk/desktop/gateway-state.json": { port },
    ".zelk/workspaces/greta/notes.md": "Buy milk",
  }));
  return { home, quit };
}

test("the data of the very first versions is all there after the launch", async () => {
  const home = await homeWith((folder) => ({
    ".local/share/zelk-gateway/agents.json": agentsIn(join(folder, "zelk-workspaces/greta")),
    ".local/share/zelk/settings.json": settings,
    // Nobody else takes this one.
    ".local/share/zelk/gateway-state.json": { port: 1 },
    ".local/share/zelk/logs/km.log": "the old application\n",
    ".local/share/zelk/logs/gateway.log": "the old HQ\n",
    "zelk-workspaces/greta/notes.md": "Buy milk",
  }));
  const read = (...names: string[]) => readFileSync(join(home.folder, ...names), "utf8");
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
  const { home, quit } = await homeOfRunningHq();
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

test("while an older HQ is in the way one elsewhere can be used, and this computer's after it", async () => {
  const ada = await startRemoteHq("Ada");
  const { home, quit } = await homeOfRunningHq();
  const { page } = await startApp({ home, env: { ...relayEnv, ...env } });
  const agent = (name: string) =>
    page.getByRole("navigation", { name: "Main" }).getByText(name).first().waitFor();
  await button(page, "Edit HQ connection").click();
  await button(page, /^Connect existing HQ/).click();
  await connect(page, ada.fields);
  await agent("Ada");

  await openSettings(page, "General");
  // Beside a new HQ the older data would never move.
  await button(page, "Reset HQ…").click();
  await page.getByText(/^An older orvanta HQ is still running/).waitFor();
  await quit();
  await button(page, "Use this computer").click();
  await agent("Greta");
});
