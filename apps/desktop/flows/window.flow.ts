import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { bridge } from "../src/shared/bridge-contract.ts";
import type { BridgeMethod } from "../src/shared/bridge-kinds.ts";
import { AFTER_SETUP, type RunningApp, startApp, startAppProcess } from "./support/app.ts";
import { closeUntilAsked } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { reloaded, shared, sharedApp } from "./support/shared.ts";

const openLabelled = shared(
  () => startApp({ env: { ORVANTA_TEST_LABEL: "first  window" } }),
  reloaded,
);

test("the window opens and can be minimised, restored and closed", async () => {
  const { api, control } = await openLabelled();
  expect(await api.getBuildInfo()).toEqual({ version: await api.getVersion(), channel: "dev" });
  const window = async () => (await control.windows())[0];
  await expect.poll(window).toMatchObject({
    title: "orvanta (test) (TEST: first window)",
    visible: true,
    bounds: { width: 1200, height: 800 },
  });
  await control.minimizeWindow();
  await expect.poll(window).toMatchObject({ minimized: true });
  await control.restoreWindow();
  await expect.poll(window).toMatchObject({ minimized: false });
});

test("without a status area the closed window is minimised, and the menu and a key end the application", async () => {
  const { page, api, control, home, exited } = await startApp({
    settings: { closeSheetSeen: true },
  });
  const window = async () => (await control.windows())[0];
  await expect.poll(window).toMatchObject({ visible: true });
  await expect.poll(() => control.tray()).toBeTruthy();
  await control.closeWindow();
  await expect.poll(window).toMatchObject({ visible: false });
  await control.clickTrayItem("Open orvanta Desktop");
  await expect.poll(window).toMatchObject({ visible: true });

  home.removeStatusArea();
  // Once its first screen is there, the page has said that it wants none.
  await page.getByRole("heading").waitFor();
  await api.companionSetVisible(true);
  await expect.poll(control.windows).toHaveLength(2);
  await control.closeWindow();
  await expect.poll(control.windows).toMatchObject([{ visible: true, minimized: true }]);
  await control.restoreWindow();
  await expect.poll(control.windows).toHaveLength(2);
  await control.clickMenuItem("File", "Quit and stop HQ…");
  await expect.poll(() => control.boxes()).toMatchObject([{ message: "Quit orvanta?" }]);
  await control.answerBox("Cancel");
  // The page is gone before the key is up again.
  await page.keyboard.press("Control+q").catch(() => {});
  expect(await exited).toBe(0);
});

test("closing the window says that the HQ stays, until it is told not to", async () => {
  const app = await sharedApp();
  const { page, control, home } = app;
  const isVisible = async () => (await control.windows())[0]?.visible;
  await page.getByRole("button", { name: "Robin", exact: true }).waitFor();
  const hqs = runningHqs(home.data);

  const sheet = await closeUntilAsked(app);
  await page.keyboard.press("Escape");
  await sheet.waitFor({ state: "hidden" });
  expect(await isVisible()).toBe(true);

  await closeUntilAsked(app);
  await page.getByLabel("Do not show this again").check();
  await page.getByRole("button", { name: "Close the window, keep the HQ running" }).click();
  await expect.poll(isVisible).toBe(false);

  await control.clickTrayItem("Open orvanta Desktop");
  await expect.poll(isVisible).toBe(true);
  await control.closeWindow();
  await expect.poll(isVisible).toBe(false);
  expect(hqs).toHaveLength(1);
  expect(runningHqs(home.data)).toEqual(hqs);
});

test("Ctrl+C, the end of the session or a quit ends the application, which keeps what its page stored, and its HQ runs on", async () => {
  let app = await startApp({ settings: AFTER_SETUP });
  const { home } = app;
  for (const signal of ["SIGINT", "SIGTERM"]) {
    const { page, control, exited } = app;
    await page.getByRole("button", { name: "Robin", exact: true }).waitFor();
    await page.evaluate((signal) => localStorage.setItem("held", signal), signal);
    // Chromium writes it within a second. On a busy computer it may be killed before its end.
    await sleep(1500);
    process.kill((await control.mainProcess()).pid, signal);
    expect(await exited, signal).toBe(0);
    expect(runningHqs(home.data), signal).toHaveLength(1);

    app = await startApp({ home });
    expect(await app.page.evaluate(() => localStorage.getItem("held"))).toBe(signal);
  }

  // Without a status area a quit asks what becomes of the HQ.
  const { page, control, exited } = app;
  await page.getByRole("button", { name: "Robin", exact: true }).waitFor();
  await expect.poll(() => control.tray()).toBeTruthy();
  const hqs = runningHqs(home.data);
  home.removeStatusArea();
  await expect
    .poll(async () => (await closeUntilAsked(app)).innerText())
    .toContain("is minimised instead");
  await page.keyboard.press("Escape");

  const sheet = page.getByRole("dialog");
  await page.keyboard.press("Control+q");
  await sheet.getByText("orvanta HQ keeps running after you quit").waitFor();
  await sheet.getByRole("button", { name: "Quit and stop HQ…" }).click();
  await control.answerBox("Cancel");
  await page.keyboard.press("Control+q");
  // The page may be gone before the click is reported.
  await sheet
    .getByRole("button", { name: "Quit, keep the HQ running" })
    .click()
    .catch(() => {});
  expect(await exited).toBe(0);
  expect(runningHqs(home.data)).toEqual(hqs);
});

const { plugins, ...ungrouped } = bridge;
const methods = Object.entries<BridgeMethod>({ ...ungrouped, ...plugins });
const channelsOf = (kind: BridgeMethod["kind"]) =>
  methods.flatMap(([, method]) => (method.kind === kind ? [method.channel] : []));

test("the main process answers every request of the bridge and hears every message", async () => {
  const { control } = await sharedApp();
  const { answered, heard } = await control.channels();
  expect(channelsOf("request").filter((name) => !answered.includes(name))).toEqual([]);
  expect(channelsOf("oneWay").filter((name) => !heard.includes(name))).toEqual([]);
});

test("a page has the keys of its menu, the rights that it uses, and its policy", async () => {
  const { page } = await sharedApp();
  const found = await page.evaluate(async () => {
    const press = (key: string) =>
      document.body.dispatchEvent(
        new KeyboardEvent("keydown", { key, ctrlKey: true, bubbles: true, cancelable: true }),
      );
    const right = async (name: string) =>
      (await navigator.permissions.query({ name: name as PermissionName })).state;
    const refused = new Promise((resolve) =>
      document.addEventListener("securitypolicyviolation", ({ blockedURI }) => resolve(blockedURI)),
    );
    fetch("https://elsewhere.example/").catch(() => {});
    return {
      keys: { reload: press("r"), zoom: press("+"), print: press("p") },
      rights: {
        copy: await right("clipboard-write"),
        camera: await right("camera"),
        microphone: await right("microphone"),
        place: await right("geolocation"),
      },
      refused: await refused,
      // The policy of a package would refuse them.
      scriptsInPage: document.querySelectorAll("script:not([src])").length,
    };
  });
  expect(found).toEqual({
    keys: { reload: true, zoom: true, print: false },
    rights: { copy: "granted", camera: "denied", microphone: "denied", place: "denied" },
    refused: "https://elsewhere.example/",
    scriptsInPage: 0,
  });
});

test("a web link opens in the system's browser and the page stays", async () => {
  const { page, control } = await sharedApp();
  await page.evaluate(() => {
    Object.assign(window, { stayed: true });
    window.open("https://example.com/new");
    window.open("ftp://example.com/");
    location.href = "https://example.com/instead";
  });
  await expect
    .poll(() => control.opened())
    .toEqual(
      ["https://example.com/new", "https://example.com/instead"].map((target) => ({
        kind: "address",
        target,
      })),
    );
  expect(await page.evaluate(() => "stayed" in window)).toBe(true);
  expect(await control.windows()).toHaveLength(1);
});

test("a lost page comes back three times, then orvanta asks", async () => {
  const { page, control } = await openLabelled();
  const comesBackAfter = async (loss: () => Promise<unknown>) => {
    const loaded = new Promise((resolve) => page.once("load", resolve));
    await loss();
    await loaded;
  };
  for (let loss = 1; loss <= 3; loss += 1) await comesBackAfter(control.killPage);
  expect(await control.boxes()).toEqual([]);

  await control.killPage();
  await expect
    .poll(() => control.boxes())
    .toMatchObject([
      {
        title: "The orvanta window stopped working",
        buttons: ["Reload window", "Quit orvanta…"],
      },
    ]);
  await comesBackAfter(() => control.answerBox("Reload window"));

  // Whoever doesn't quit after all gets the page back too.
  await control.killPage();
  await expect.poll(() => control.boxes()).toHaveLength(1);
  await control.answerBox("Quit orvanta…");
  await expect.poll(() => control.boxes()).toMatchObject([{ message: "Quit orvanta?" }]);
  await comesBackAfter(() => control.answerBox("Cancel"));
});

test("a second start ends by itself and brings back the window", async () => {
  const first = await sharedApp();
  await first.control.minimizeWindow();
  const second = await startAppProcess({ home: first.home });
  expect(await second.exited).toBe(0);
  await expect.poll(() => first.control.windows()).toMatchObject([{ minimized: false }]);
});

const openPackage = shared(
  () => startApp({ packaged: true, args: ["-psn_0_123"], settings: AFTER_SETUP }),
  reloaded,
);

test("a package serves its pages from its own scheme, under one policy, and starts its HQ", async () => {
  const { page, api, control } = await openPackage();
  const ask = (path: string) =>
    page.evaluate(async (path) => {
      const answer = await fetch(path);
      return [answer.status, answer.headers.get("content-security-policy")?.split("; ")[0]];
    }, path);
  const reloaded = await page.reload();
  const policies = (await reloaded?.headersArray())?.filter(
    ({ name }) => name.toLowerCase() === "content-security-policy",
  );
  expect(policies).toHaveLength(1);
  expect(await ask("/settings/agents")).toEqual([200, "default-src 'self'"]);
  expect(await ask("/assets/gone.css")).toEqual([404, undefined]);
  expect(await ask("/..%2f..%2fpackage.json")).toEqual([403, undefined]);
  expect(await ask("/%ZZ")).toEqual([400, undefined]);
  const ranInlineScript = await page.evaluate(() => {
    const script = Object.assign(document.createElement("script"), { text: "window.ran = true" });
    document.body.append(script);
    return "ran" in window;
  });
  expect(ranInlineScript).toBe(false);
  await page.waitForFunction(() => "Clerk" in window);
  const loadsPartOfAccountSdk = await page.evaluate(async () => {
    const { Clerk } = window as unknown as {
      Clerk: { __internal_moduleManager: { import(name: string): Promise<object> } };
    };
    return "zxcvbn" in (await Clerk.__internal_moduleManager.import("@zxcvbn-ts/core"));
  });
  expect(loadsPartOfAccountSdk).toBe(true);
  expect(await api.agentsList()).toHaveLength(1);
  expect(await control.tray()).toMatchObject({ toolTip: expect.stringContaining("orvanta HQ") });

  // The hosted account service is out of reach.
  await page.evaluate("location.hash = '/account'");
  await page.getByLabel("Email address").fill("ada@example.test");
  await page.getByRole("button", { name: "Continue", exact: true }).click();
  expect(await page.getByRole("alert").textContent()).toBe(
    "We could not reach orvanta. Check your connection, then try again.",
  );
});

test("a package opens the companion at its next start, where it was left", async () => {
  const first = await openPackage();
  const companion = async ({ control }: RunningApp) =>
    (await control.windows()).find(({ title }) => title === "Desktop companion");
  await first.page.getByRole("link", { name: "Settings" }).click();
  await first.page.getByLabel("Show the companion").click();
  await expect.poll(() => companion(first)).toMatchObject({ visible: true });
  await first.control.moveWindow(300, 200, (await companion(first))?.id);
  await expect
    .poll(() => first.api.settingsGet())
    .toMatchObject({ companionWindowPos: { x: 300, y: 200 } });
  await first.control.exit(0).catch(() => {});
  await first.exited;

  const second = await startApp({ packaged: true, home: first.home });
  // Its page is loaded after the main window's, on a busy computer long after.
  await expect
    .poll(() => companion(second))
    .toMatchObject({
      url: "orvanta://renderer/companion.html",
      visible: true,
      bounds: { x: 300, y: 200 },
    });
});

test.each([
  { args: ["--port=1"], names: "--port" },
  { env: { SSLKEYLOGFILE: "" }, names: "SSLKEYLOGFILE" },
])("a package refuses to start with $names", async ({ names, ...input }) => {
  const refused = await startAppProcess({ packaged: true, ...input });
  expect(await refused.exited).toBe(1);
  expect(refused.output()).toContain(`unsupported launch input ${names}\n`);
});
