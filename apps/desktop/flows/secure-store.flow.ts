import { existsSync, globSync, readFileSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { AFTER_SETUP, type AppHome, newHome, startApp } from "./support/app.ts";
import { type Operator, startTestCloud } from "./support/cloud.ts";
import { nameHq, signIn, signUp } from "./support/first-run.ts";
import { endHqs, runningHqs } from "./support/hq-processes.ts";
import { inspect } from "./support/inspection.ts";
import { buildTestEntry } from "./support/test-entry.ts";

let entry: string;
beforeAll(async () => {
  entry = await buildTestEntry();
});

const inDesktop = (home: AppHome, name: string) => join(home.data, "orvanta/desktop", name);
const shell = (page: Page) => page.getByRole("navigation", { name: "Main" });

async function flipOneByte(home: AppHome): Promise<Buffer> {
  const path = inDesktop(home, "secure-store/secrets.v1.enc");
  const sealed = await readFile(path);
  sealed.writeUInt8(sealed.readUInt8(70) ^ 1, 70);
  await writeFile(path, sealed);
  return sealed;
}

async function signInAgain(page: Page, cloud: Operator): Promise<void> {
  await page.getByRole("button", { name: "Sign in again" }).click();
  await page.getByRole("heading", { name: "Sign in to unlock orvanta on this Mac" }).waitFor();
  await signIn(page, cloud);
}

test("a damaged store locks; a new sign-in unlocks it, also across a crash", async () => {
  const cloud = await startTestCloud();
  const home = await newHome();
  const env = { ...cloud.applicationEnv, ORVANTA_ENCLAVE_STORE: "1" };
  const start = () => startApp({ home, entry, env });
  const journal = inDesktop(home, "secure-store-recovery.json");
  const setAside = () => globSync(inDesktop(home, "secure-store.unreadable-*/secrets.v1.enc"));

  const first = await start();
  await signUp(first.page, cloud);
  await nameHq(first.page, "Attic Mac");
  await first.api.setupCompleteLater();
  const agents = await first.api.agentsList();
  await first.end();
  await endHqs(home.data);
  const damaged = await flipOneByte(home);

  const locked = await start();
  await locked.page.getByText("The file is damaged.").waitFor();
  expect(await inspect(locked.page)).toEqual([]);
  expect(await locked.api.secretStoreRecover()).toMatchObject({ ok: false, step: "sign-in" });
  await expect(locked.api.setupEnsureGateway()).rejects.toThrow("cannot open its secure storage");
  expect(runningHqs(home.data)).toEqual([]);

  const steps: string[] = [];
  await locked.page.exposeFunction("noteStep", (step: string) => steps.push(step));
  await locked.page.evaluate("void api.onSecretStoreProgress(({ step }) => noteStep(step))");
  await signInAgain(locked.page, cloud);
  await shell(locked.page).waitFor({ timeout: 60_000 });
  expect(steps).toEqual(["owner", "stop", "start", "account"]);
  expect(await locked.api.agentsList()).toEqual(agents);
  expect(await locked.api.controlPlaneStatus()).toMatchObject({ enrolled: true });
  expect(await locked.api.chatTokenNotice()).toBe(true);
  expect(setAside().map((path) => readFileSync(path))).toEqual([damaged]);
  expect(existsSync(journal)).toBe(false);

  // Once more, this time over an HQ that still runs, and with an enclave that holds the start up.
  await locked.end();
  await flipOneByte(home);
  const crashed = await start();
  await crashed.page.getByText("The file is damaged.").waitFor();
  expect(runningHqs(home.data)).toHaveLength(1);
  const hold = join(home.folder, "software-enclave/hold");
  await writeFile(hold, "");
  await signInAgain(crashed.page, cloud);
  await crashed.page.locator("[aria-current=step]", { hasText: "Start your HQ" }).waitFor();
  expect(await inspect(crashed.page)).toEqual([]);
  await crashed.end();
  expect(runningHqs(home.data)).toEqual([]);
  await rm(hold);

  const resumed = await start();
  await shell(resumed.page).waitFor({ timeout: 60_000 });
  await expect.poll(() => existsSync(journal), { timeout: 40_000 }).toBe(false);
  expect(await resumed.api.controlPlaneStatus()).toMatchObject({ signedIn: true, enrolled: true });
  expect(await resumed.api.agentsList()).toEqual(agents);
  expect(setAside()).toHaveLength(2);
});

test("with a remote HQ too, the wait for a silent enclave ends by itself", async () => {
  const home = await newHome();
  const launch = { home, entry, env: { ORVANTA_ENCLAVE_STORE: "1" } };
  const first = await startApp(launch);
  await first.api.setupEnsureGateway();
  await first.end();
  await endHqs(home.data);
  const hold = join(home.folder, "software-enclave/hold");
  await writeFile(hold, "");

  const { page, control } = await startApp({
    ...launch,
    settings: {
      ...AFTER_SETUP,
      gatewayConnection: { mode: "relay", managementBaseUrl: "http://127.0.0.1:1" },
    },
  });
  await page.getByText("Waiting for macOS secure storage").waitFor({ timeout: 90_000 });
  await rm(hold);
  await control.power("unlock-screen");
  await page.getByRole("heading", { name: "Saved HQ is not reachable" }).waitFor();
  expect(runningHqs(home.data)).toEqual([]);
});

test("no variable and no file leads the shipped entry to a store in the clear", async () => {
  const home = await newHome();
  const planted = inDesktop(home, "secure-store/file-secrets.json");
  await mkdir(inDesktop(home, "secure-store"), { recursive: true });
  await writeFile(planted, "{}");
  const { api, output } = await startApp({
    home,
    settings: AFTER_SETUP,
    env: { ORVANTA_ENCLAVE_STORE: "1" },
  });
  expect(await api.setupStatus()).toEqual({ state: "ready" });
  expect(output()).toContain("[km] secret store keychain");
  expect(await readFile(planted, "utf8")).toBe("{}");
});
