import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { conversation, endOfReply, messageBox, openChat, send } from "./support/chat.ts";
import { focusReaches, hasFocus } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { hqFrames, hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";

test("a rejected key is replaced from its card, checked, and the message is sent again", async () => {
  const app = await openChat();
  const { page, api, home } = app;
  await api.credentialsSet("anthropic-api-key:default", "one");
  await api.credentialsSet("anthropic-api-key:team_2.b", "two");
  await send(app, "/which-key");
  await conversation(app).getByText("Anthropic rejected this API key.").waitFor();
  // It comes with the stored reply, which takes the place of the streamed one.
  await page.getByRole("button", { name: "View logs" }).waitFor();
  const replace = page.getByRole("button", { name: "Replace API key" });
  const dialog = page.getByRole("dialog", { name: "Connect to Anthropic" });

  playTrial(home.data, { speed: 20, http: [{ route: "GET /credentials", status: 503 }] });
  await replace.click();
  await dialog.getByText("Your saved keys could not be read.").waitFor();
  playTrial(home.data, { speed: 20 });
  await dialog.getByRole("button", { name: "Try again" }).click();
  await dialog.getByRole("radiogroup", { name: "Which Anthropic key failed?" }).waitFor();
  await page.keyboard.press("Escape");
  await focusReaches(replace);

  const saveKey = async (key: string) => {
    await page.keyboard.press("Enter");
    await dialog.getByLabel("API key").fill(key);
    expect(await dialog.getByRole("button", { name: "Save the key" }).isDisabled()).toBe(true);
    await dialog.getByRole("radio", { name: "team_2.b" }).click();
    await dialog.getByRole("button", { name: "Save the key" }).click();
  };
  const http = [{ route: "POST /credentials/*", status: 503, times: 1 }];
  playTrial(home.data, { speed: 20, http });
  await saveKey("an invalid one, which can't be checked at first");
  await conversation(app).getByText("Anthropic did not accept the new key.").waitFor();
  await focusReaches(replace);
  await saveKey("a good one");
  await conversation(app).getByText("Anthropic accepted the key.").waitFor();
  const key = "/credentials/provider/anthropic/team_2.b";
  const changes = hqRequests(home.data, /^(PUT|POST) \/credentials.*team_2/).map(
    ({ path }) => path,
  );
  expect(changes.slice(1)).toEqual([key, `${key}/check`, key, `${key}/check`]);

  const retry = page.getByRole("button", { name: "Retry message" });
  await focusReaches(retry);
  await page.keyboard.press("Enter");
  await conversation(app).getByText("This time it worked").waitFor();
  const [failed, again] = hqFrames(home.data, "message");
  expect(again).toMatchObject({ text: "/which-key", retryOf: failed?.id });
  expect(await retry.count()).toBe(0);
  expect(await hasFocus(messageBox(app))).toBe(true);
});

test("Return chooses no model that lies out of sight when the mouse has opened the list", async () => {
  const { page } = await openChat();
  await page.getByTitle(/^Change model/).click();
  const usable = page.getByRole("option", { name: "Claude Sonnet 4.5 (OpenRouter)", exact: true });
  await usable.waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.press("ArrowDown");
  await focusReaches(usable);
});

test("the model and the folder are changed from the strip, and a refusal is told", async () => {
  const app = await openChat();
  const { page, api, control, home } = app;
  const config = async () => (await api.agentsList())[0]?.config;
  await api.credentialsSet("anthropic-api-key:default", "one");

  await page.getByTitle(/^Change model/).click();
  const opus = page.getByRole("option", { name: "Claude Opus 4.5", exact: true });
  await opus.waitFor();
  expect(await page.getByRole("option", { name: "GPT-5 no key" }).isDisabled()).toBe(true);
  await page.getByRole("link", { name: "Add a key in AI Providers" }).waitFor();
  await opus.click();
  await page.getByText("Model changed to Claude Opus 4.5").waitFor();
  expect((await config())?.model).toBe("anthropic/claude-opus-4.5");

  // The last choice wins, also over one that takes longer to be saved.
  const saves = () => hqRequests(home.data, /^PUT .*agents/).length;
  playTrial(home.data, { http: [{ route: "PUT /agents/*", delayMs: 1500, times: 1 }] });
  for (const name of ["Llama 3.3 70B", "Claude Opus 4.5"]) {
    await page.getByTitle(/^(Change model|Switching)/).click();
    await page.getByRole("option", { name, exact: true }).click();
  }
  await expect.poll(saves).toBe(3);
  await page.getByText("Model changed to Claude Opus 4.5").waitFor();
  await expect.poll(async () => (await config())?.model).toBe("anthropic/claude-opus-4.5");

  const folder = join(home.folder, "projects", "the-whole-site");
  mkdirSync(folder, { recursive: true });
  const choose = async (trigger: string | RegExp, item: string) => {
    await page.getByTitle(trigger).click();
    await page.getByRole("menuitem", { name: item }).click();
  };
  await choose("Set working directory", "Change directory…");
  await expect.poll(() => control.boxes()).toHaveLength(1);
  await control.chooseFolder(folder);
  await choose(`Working Directory: ${folder}`, "Open in Finder");
  await expect.poll(async () => JSON.stringify(await control.opened())).toContain(folder);
  expect((await config())?.workspace).toBe(folder);

  const [agent] = await api.agentsList();
  await api.agentsUpdate(agent?.id ?? "", { name: "The archivist of everything" });
  await page.getByTitle("The archivist of everything").first().waitFor();
  for (let width = 800; width <= 1100; width += 50) {
    await page.setViewportSize({ width, height: 600 });
    await page.getByRole("button", { name: "Rename conversation" }).click();
    expect(await page.evaluate(() => document.body.scrollWidth)).toBe(width);
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Delete conversation" }).click();
    expect(await page.evaluate(() => document.body.scrollWidth)).toBe(width);
    await page.keyboard.press("Escape");
  }
  await page.getByRole("button", { name: "Rename conversation" }).click();
  await messageBox(app).click();
  await focusReaches(messageBox(app));

  const refusal = { code: "unavailable", error: "The disk is full.", retryable: true };
  playTrial(home.data, { http: [{ route: "* /agents/*", status: 503, body: refusal }] });
  await page.getByTitle("Change model (Claude Opus 4.5)").click();
  await page.getByRole("option", { name: "Llama 3.3 70B" }).click();
  await page.getByText("Could not change the model. The disk is full.").waitFor();
  await choose(/^Working Directory/, "Reset to auto-generated");
  await page.getByText("Could not change the folder. The disk is full.").waitFor();
  playTrial(home.data, {});
  await choose(/^Working Directory/, "Reset to auto-generated");
  await page.getByTitle("Set working directory").waitFor();
  await page.getByTitle("Change model (Claude Opus 4.5)").waitFor();
});

test("the live browser shows its pictures, takes input only with control, and stops", async () => {
  const app = await openChat();
  const { page, home } = app;
  playTrial(home.data, {
    scenarios: { look: [{ browser: "agent" }], yours: [{ browser: "user" }] },
  });
  const inputs = (kind: string) =>
    hqFrames(home.data, "browser_view_input")
      .map(({ input }) => input as Record<string, unknown>)
      .filter((input) => input.kind === kind && input.phase !== "move");
  const toggle = page.getByRole("button", { name: "View browser" });
  const panel = page.getByRole("complementary", { name: "Browser" });
  const canvas = panel.getByLabel("Live browser view");
  const picture = () => canvas.evaluate((shown: HTMLCanvasElement) => shown.toDataURL());

  expect(await toggle.count()).toBe(0);
  await send(app, "look");
  await toggle.click();
  await panel.getByText("Agent is driving").waitFor();
  await expect.poll(() => canvas.getAttribute("width")).toBe("1280");
  const first = await picture();
  await expect.poll(picture).not.toBe(first);
  await canvas.click({ force: true, position: { x: 10, y: 10 } });

  await endOfReply(app);
  await send(app, "yours");
  await panel.getByText("You have control").waitFor();
  await canvas.click();
  await page.keyboard.type("hi");
  await page.keyboard.press("Shift+Escape");
  // The HQ's log leaves out what was typed: Shift down and up but no Escape, and two letters.
  await expect.poll(() => inputs("key")).toHaveLength(2);
  expect(inputs("text")).toHaveLength(2);
  const middle = { x: expect.closeTo(640, -1), y: expect.closeTo(400, -1), button: "left" };
  expect(inputs("pointer")).toMatchObject([
    { ...middle, phase: "down" },
    { ...middle, phase: "up" },
  ]);

  // The keyboard is at the panel's close button now.
  await page.keyboard.press("Enter");
  await expect.poll(() => hqFrames(home.data, "browser_view_stop")).toHaveLength(1);
  expect(await hasFocus(toggle)).toBe(true);

  await toggle.click();
  await panel.getByText("You have control").waitFor();

  // Over a narrow chat it makes way for whoever goes on below it.
  await page.setViewportSize({ width: 800, height: 600 });
  await page.keyboard.press("Tab");
  await panel.waitFor({ state: "detached" });
  await toggle.press("Enter");
  await focusReaches(panel);
  await panel.getByText("You have control").waitFor();
  await send(app, "/browser-close");
  await panel.getByText("Live view ended. (the browser closed)").waitFor();
});

test("the agent's browser gets what the keys write, and what is typed when it ends goes nowhere", async () => {
  const app = await openChat(1);
  const { page, home, api } = app;
  playTrial(home.data, { scenarios: { yours: [{ browser: "user" }] } });
  await send(app, "yours");
  await page.getByRole("button", { name: "View browser" }).click();
  const panel = page.getByRole("complementary", { name: "Browser" });
  await panel.getByText("You have control").waitFor();
  await panel.getByLabel("Live browser view").click();

  const keyboard = await page.context().newCDPSession(page);
  const compose = async (word: string, text: string) => {
    const selection = { selectionStart: word.length, selectionEnd: word.length };
    // Together, since a window that opens in between takes the focus and ends the word.
    await Promise.all([
      keyboard.send("Input.imeSetComposition", { text: word, ...selection }),
      keyboard.send("Input.insertText", { text }),
    ]);
  };
  await page.keyboard.type("caf");
  await compose("´", "é");
  await page.keyboard.type(" ^");
  await compose("にほん", "日本");
  for (let held = 0; held < 3; held += 1) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  const keys = () =>
    hqFrames(home.data, "browser_view_input").filter(
      ({ input }) => (input as { kind: string }).kind === "key",
    );
  await expect.poll(() => keys().length).toBe(4);
  await panel.getByText('"café ^日本"').waitFor();

  // A message from a phone ends it in the midst of a word.
  const [chat] = (await api.chatListConversations()).items;
  const ref = { id: chat?.id ?? "", origin: "gateway" } as const;
  await api.chatSend(ref, crypto.randomUUID(), "/browser-close");
  const end = panel.getByText("Live view ended.");
  while (!(await end.isVisible())) await page.keyboard.type("hunter");
  await page.keyboard.type("2 and more");
  expect(await messageBox(app).inputValue()).toBe("");
  await messageBox(app).click();
  await page.keyboard.type("Hello");
  expect(await messageBox(app).inputValue()).toBe("Hello");
});

test("what is pressed again and again in a browser that stands still is pressed once", async () => {
  const app = await openChat(1);
  const { page, home } = app;
  playTrial(home.data, { scenarios: { yours: [{ browser: "user" }] } });
  await send(app, "yours");
  await page.getByRole("button", { name: "View browser" }).click();
  const panel = page.getByRole("complementary", { name: "Browser" });
  await panel.getByText("You have control").waitFor();
  const order = await panel.getByLabel("Live browser view").boundingBox();
  if (!order) throw new Error("There is no picture");
  const presses = () =>
    hqFrames(home.data, "browser_view_input").filter(
      ({ input }) => (input as { phase?: string }).phase === "down",
    );

  const hqs = runningHqs(home.data);
  for (const hq of hqs) process.kill(hq, "SIGSTOP");
  for (let press = 0; press < 3; press += 1) {
    await page.mouse.click(order.x + 50, order.y + 50);
    await page.waitForTimeout(1500);
  }
  await panel.getByText("Live view ended. (connection lost)").waitFor();
  for (const hq of hqs) process.kill(hq, "SIGCONT");
  await expect.poll(() => presses().length).toBe(1);
  await page.waitForTimeout(1000);
  expect(presses()).toHaveLength(1);
});
