import { readFileSync, renameSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { createTestServer } from "../src/main/hq-choice/testing/test-server.ts";
import { AFTER_SETUP, type RunningApp, startApp } from "./support/app.ts";
import { conversation, endOfReply, send } from "./support/chat.ts";
import { button, card } from "./support/controls.ts";
import { playTrialIn } from "./support/hq-trial.ts";
import {
  connect,
  credential,
  relayEnv as env,
  fill,
  startRemoteHq,
  startTestRelay,
} from "./support/remote-hq.ts";
import { openSettings } from "./support/settings.ts";

const repository = join(import.meta.dirname, "../../..");

const press = (page: Page, name: string) =>
  page.getByRole("button", { name: new RegExp(`^${name}`) }).click();

async function openWizard(page: Page, choice: string): Promise<void> {
  await openSettings(page, "General");
  await press(page, "Change HQ");
  await press(page, choice);
}

const connectedTo = (page: Page, name: string) =>
  card(page, "HQ connection").getByText(`${name} - healthy`).waitFor({ timeout: 60_000 });

/** The HQ names a chat after its first message. */
async function chatWith(app: RunningApp, agent: string, text: string): Promise<void> {
  await button(app.page, agent).hover();
  await press(app.page, `New chat with ${agent}`);
  await conversation(app).waitFor();
  await send(app, text);
  await expect
    .poll(async () => (await app.api.chatListConversations()).items)
    .toMatchObject([{ title: text, status: "idle" }]);
  await endOfReply(app);
}

/** The window shows this HQ's agent and chat, and nothing of the others. */
async function expectOnly(page: Page, agent: string): Promise<void> {
  await page.getByRole("button", { name: `Hello ${agent}`, exact: true }).waitFor();
  const shown = await page
    .getByRole("region", { name: "Sidebar" })
    .or(page.getByRole("main"))
    .allInnerTexts();
  expect(
    ["Robin", "Ada", "Bo"].filter((name) => new RegExp(`\\b${name}\\b`).test(shown.join(" "))),
  ).toEqual([agent]);
}

test("one remote HQ after another takes this computer's place, and gives it back", async () => {
  const [ada, bo] = [await startRemoteHq("Ada"), await startRemoteHq("Bo")];
  const app = await startApp({ settings: AFTER_SETUP, env });
  const { page, api } = app;
  await chatWith(app, "Robin", "Hello Robin");

  await openWizard(page, "Connect existing HQ");
  await fill(page, { ...ada.fields, "Chat token": "wrong" });
  await page.keyboard.press("Enter");
  await page.getByText("Could not reach that HQ. Check the URL and tokens").waitFor();
  expect(await page.getByRole("button", { name: "Use this HQ" }).isDisabled()).toBe(true);
  expect(await api.gatewayConnectionGet()).toMatchObject({
    profile: { mode: "local" },
    hasRemoteSecrets: false,
  });

  await connect(page, ada.fields);
  await connectedTo(page, "Ada's place");
  await chatWith(app, "Ada", "Hello Ada");
  await page.getByTitle("Set working directory").click();
  await page.getByRole("menuitem", { name: "Change directory…" }).click();
  await page.getByLabel("Folder on your HQ's computer").fill(tmpdir());
  await page.keyboard.press("Enter");
  await page.getByTitle(`Working Directory: ${tmpdir()}`).and(page.locator(":focus")).waitFor();
  await expectOnly(page, "Ada");

  // On a slow line, after the check: what is typed for Ada's HQ must not go to Bo's meanwhile.
  const slow = [
    { route: "GET /health", times: 2 },
    { route: "GET /health", hold: true },
  ];
  playTrialIn(bo.dataDir, { speed: 20, http: slow });
  await openWizard(page, "Connect existing HQ");
  await connect(page, bo.fields);
  await button(page, "Ada").waitFor({ state: "detached", timeout: 8000 });
  playTrialIn(bo.dataDir, { speed: 20 });
  await connectedTo(page, "Bo's place");
  await chatWith(app, "Bo", "Hello Bo");
  await expectOnly(page, "Bo");

  await app.end();
  await bo.relay.close();
  const again = await startApp({ home: app.home, env });
  await press(again.page, "Edit HQ connection");
  // Nobody has to type its address and tokens a second time.
  await press(again.page, "Ada's place");
  await expectOnly(again.page, "Ada");
  expect(await again.api.gatewayGetStatus()).toBe("healthy");

  await openSettings(again.page, "General");
  await press(again.page, "Use this computer");
  await connectedTo(again.page, "This computer");
  await expectOnly(again.page, "Robin");
});

test("a deployment with all defaults spares a folder in its way, and whoever has left is asked", async () => {
  const server = createTestServer();
  server.publish(readFileSync(join(repository, "apps/hq/dist/index.js"), "utf8"));
  server.write(
    ".zelk/gateway/trial.json",
    JSON.stringify({ speed: 20, process: { startDelayMs: 1500 } }),
  );
  const installDir = ".zelk/vps-gateway/Zelk";
  server.write(`${installDir}/thesis.txt`, "years of work");
  const relay = await startTestRelay((id) =>
    id === "vps-1"
      ? JSON.parse(server.read(".zelk/gateway/ports.json") || "{}").managementPort
      : undefined,
  );
  const app = await startApp({ settings: AFTER_SETUP, env: { ...env, ...server.env } });
  const { page } = app;

  await openWizard(page, "Self-host on a VPS");
  await fill(page, {
    Host: "server.example",
    "HQ id": "vps-1",
    "Relay URL": relay.url,
    "Relay token": "dial-secret",
    "VPS relay credential": credential,
  });
  await press(page, "Deploy and connect");
  await page.getByText(/^SSH deployment failed: .* is not empty and is no git checkout/).waitFor();
  expect(server.read(`${installDir}/thesis.txt`)).toBe("years of work");

  renameSync(join(server.home, installDir), join(server.home, "kept"));
  await press(page, "Deploy and connect");
  await page.reload();
  await page.getByText("Installing vps-1 on your server.").waitFor();
  await openSettings(page, "Chat");
  await page.getByText("vps-1 is ready. Use it?").waitFor({ timeout: 60_000 });
  expect((await app.api.gatewayConnectionGet()).profile.mode).toBe("local");
  await press(page, "Use it");
  await openSettings(page, "General");
  await connectedTo(page, "vps-1");
  await chatWith(app, "Robin", "Hello server");
  const stored = ["hq.db", "hq.db-wal"].map((name) => server.read(`.zelk/gateway/${name}`));
  expect(stored.join()).toContain("Hello server");

  await openSettings(page, "General");
  await press(page, "Use this computer");
  await connectedTo(page, "This computer");
  await press(page, "Change HQ");
  await press(page, "vps-1");
  await connectedTo(page, "vps-1");
  await button(page, "Hello server").waitFor();

  const secretsFile = ".config/zelk-gateway/hq.env";
  expect(statSync(join(server.home, secretsFile)).mode & 0o777).toBe(0o600);
  const tokens = server.read(secretsFile).match(/(?<=TOKEN=).+/g) ?? [];
  expect(tokens).toHaveLength(3);
  const inTheOpen = [
    readFileSync(join(server.home, ".config/systemd/user/zelk-gateway.service"), "utf8"),
    readFileSync(join(app.home.data, "settings.json"), "utf8"),
    server.read("ssh-calls"),
    app.output(),
  ].join();
  expect(tokens.filter((token) => inTheOpen.includes(token))).toEqual([]);
});
