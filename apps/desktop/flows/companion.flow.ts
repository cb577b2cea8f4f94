import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { RunningApp } from "./support/app.ts";
import { sharedApp } from "./support/shared.ts";

const companionWindow = async ({ control }: RunningApp) =>
  (await control.windows()).find(({ title }) => title === "Desktop companion");

/** The page of the companion window that the action opens, once it shows its pet. */
async function opened(app: RunningApp, action: () => Promise<unknown>): Promise<Page> {
  const [page] = await Promise.all([app.page.context().waitForEvent("page"), action()]);
  await page.locator("img").waitFor();
  await expect.poll(() => companionWindow(app)).toMatchObject({ visible: true });
  return page;
}

/** Waits until the companion shows a frame that the crewlet's button has shown. */
async function showsCrewlet(app: RunningApp, pet: Page, label: string): Promise<void> {
  const thumbnail = app.page.getByRole("button", { name: label, exact: true }).locator("img");
  const frames = new Set<string | null>();
  const isSamePet = async () => {
    frames.add(await thumbnail.getAttribute("src"));
    return frames.has(await pet.locator("img").getAttribute("src"));
  };
  await expect.poll(isSamePet).toBe(true);
}

/** What a page could send that broke out of its isolation: the debugger reaches into the bridge's world. */
async function invokePastTheBridge(page: Page, channel: string): Promise<unknown> {
  const devtools = await page.context().newCDPSession(page);
  let contextId: number | undefined;
  devtools.on("Runtime.executionContextCreated", ({ context }) => {
    if (context.name === "preload") contextId = context.id;
  });
  await devtools.send("Runtime.enable");
  const inside = async (objectId = "") => {
    const found = await devtools.send("Runtime.getProperties", { objectId, ownProperties: true });
    return [...found.result, ...(found.internalProperties ?? [])];
  };
  const member = async (objectId: string | undefined, wanted: string) =>
    (await inside(objectId)).find(({ name }) => name === wanted)?.value?.objectId;

  const receiver = await devtools.send("Runtime.evaluate", {
    expression: "receiveFromMain",
    contextId,
  });
  const closure = await member(await member(receiver.result.objectId, "[[Scopes]]"), "0");
  const { result } = await devtools.send("Runtime.callFunctionOn", {
    objectId: await member(closure, "ipcRenderer"),
    functionDeclaration: "function (channel) { return this.invoke(channel); }",
    arguments: [{ value: channel }],
    awaitPromise: true,
    returnByValue: true,
  });
  return result.value;
}

test("the companion shows the chosen pet, keeps its place and follows the setting", async () => {
  const app = await sharedApp();
  const { page, api, control, home } = app;
  await page.getByRole("link", { name: "Settings" }).click();
  const setting = page.getByLabel("Show the companion");

  let pet = await opened(app, () => setting.click());
  const corner = { x: 1600 - 144, y: 1000 - 144, width: 120, height: 120 };
  expect(await companionWindow(app)).toMatchObject({ bounds: corner });
  expect(await pet.evaluate(() => [innerWidth, innerHeight])).toEqual([120, 120]);
  const firstFrame = await pet.locator("img").getAttribute("src");
  await expect.poll(() => pet.locator("img").getAttribute("src")).not.toBe(firstFrame);
  await page.getByRole("button", { name: "Fire Crewlet" }).click();
  await showsCrewlet(app, pet, "Fire Crewlet");

  const globals = () => ({
    api: Object.keys(window.api).sort(),
    account: Object.keys(window).filter((name) => /clerk/i.test(name)),
  });
  expect(await pet.evaluate(globals)).toEqual({
    api: ["companionHide", "onCompanionPet"],
    account: [],
  });
  expect(await invokePastTheBridge(pet, "settings:get")).toMatchObject({
    failure: { message: "Not allowed from the Pet window." },
  });
  expect(await invokePastTheBridge(page, "settings:get")).toHaveProperty("value.setupCompletedAt");

  await pet.mouse.move(60, 70);
  await pet.mouse.down();
  await pet.mouse.move(20, 40);
  await pet.mouse.up();
  const moved = { x: corner.x - 40, y: corner.y - 30 };
  const stored = async () => JSON.parse(await readFile(join(home.data, "settings.json"), "utf8"));
  await expect.poll(stored).toMatchObject({ companionWindowPos: moved });
  await pet.keyboard.press("F11");
  await control.windows();
  const devtools = await pet.context().newCDPSession(pet);
  const { bounds } = await devtools.send("Browser.getWindowForTarget");
  expect(bounds.windowState).toBe("normal");

  // As many pixels has a page in this window when the main window is zoomed to 150 %.
  await pet.setViewportSize({ width: 80, height: 80 });
  await expect
    .poll(() => pet.locator("img").evaluate((img) => Math.round(img.getBoundingClientRect().width)))
    .toBe(Math.round((88 * 80) / 120));

  // It goes to the tray with the main window, and comes back as it was.
  await api.appHideToTray();
  await expect.poll(() => companionWindow(app)).toBeUndefined();
  pet = await opened(app, () => control.clickTrayItem("Open orvanta Desktop"));
  expect(await companionWindow(app)).toMatchObject({ bounds: moved });
  await showsCrewlet(app, pet, "Fire Crewlet");

  // Its window may be gone before the click has heard back.
  await pet
    .getByRole("button", { name: "Hide companion" })
    .click()
    .catch(() => {});
  await expect.poll(() => setting.isChecked()).toBe(false);
  await expect.poll(() => companionWindow(app)).toBeUndefined();

  await opened(app, () => setting.click());
  await control.closeWindow((await companionWindow(app))?.id);
  await expect.poll(() => setting.isChecked()).toBe(false);
});
