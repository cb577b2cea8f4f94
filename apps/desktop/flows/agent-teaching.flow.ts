import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { openAgent } from "./support/agent-page.ts";
import { openChat, send } from "./support/chat.ts";
import { button, focusReaches, hasFocus, mainButton, pressKeys } from "./support/controls.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";

async function startWithCrew() {
  const app = await openChat(50);
  await send(app, "/crewlet");
  // The row of what they ask for comes above the others, away from under a hand.
  await button(app.page, "Needs you, 7 items").waitFor();
  return app;
}

/** With the Tab key alone. */
async function tabTo(page: Page, control: Locator) {
  await control.waitFor();
  for (let step = 0; step < 80; step += 1) {
    if (await hasFocus(control)) return;
    await pressKeys(page, "Tab");
  }
  throw new Error(`Tab never reaches ${control}`);
}

const REFUSED = "The HQ was told to refuse this.";

test("skills are edited and installed, and one agent's never pass for another's", async () => {
  const { page, home } = await startWithCrew();
  const panel = page.getByRole("tabpanel");
  const sent = (route: RegExp) => hqRequests(home.data, route).map(({ body }) => body);
  await openAgent(page, "Mira", "Overview");
  await mainButton(page, "View all 8 →").click();
  await mainButton(page, "Skill directories").click();
  await page.getByLabel("Extra skill directories").fill("  /a \n\n/b");

  // The list doesn't hold the instructions: until they are read there is nothing to save.
  playTrial(home.data, { http: [{ route: "GET /agents/*/skills/cite", status: 503, times: 1 }] });
  await mainButton(page, "Edit cite").click();
  await panel.getByText(REFUSED).waitFor();
  expect(await mainButton(page, "Save").count()).toBe(0);
  await mainButton(page, "Try again").click();
  const editor = page.getByLabel("Instructions of cite");
  expect(await editor.inputValue()).toContain("Author, title, year, address.");
  await editor.fill("Footnotes only.");

  await mainButton(page, "Remove brief").press("Enter");
  await page.getByRole("heading", { name: "Skills (7)" }).waitFor();
  await focusReaches(page.getByRole("main").getByRole("listitem").filter({ hasText: /^cite/ }));
  await mainButton(page, "Save").click();
  await panel.locator("pre").getByText("Footnotes only.").waitFor();
  await focusReaches(mainButton(page, "Edit cite"));
  await mainButton(page, "Save paths").click();
  await expect.poll(() => sent(/^PATCH .*skills\/config/)).toEqual([{ paths: ["/a", "/b"] }]);

  await mainButton(page, /^tidy-dates/).click();
  playTrial(home.data, { http: [{ route: "DELETE *", loseAnswer: true, times: 1 }] });
  await mainButton(page, "Retire").first().click();
  await expect.poll(() => mainButton(page, "Retire").count()).toBe(2);

  await mainButton(page, "+ Install").press("Enter");
  await page.keyboard.type("git:owner/pack");
  await pressKeys(page, "Enter");
  await page.getByText("git:owner/pack has 3 skills. Select the skills to install.").waitFor();
  await pressKeys(page, "Enter");
  await mainButton(page, "Install selected (3)").press("Enter");
  await page.getByText("2 skills installed. 1 skill failed.").waitFor();
  await page.getByText(/^The security scan refused this skill/).waitFor();
  // One of the two takes the place of a plugin's skill of its name.
  await page.getByRole("heading", { name: "Skills (8)" }).waitFor();
  const boxes = await panel.getByRole("checkbox").all();
  expect(await Promise.all(boxes.map((box) => box.isEnabled()))).toEqual([false, true, false]);
  await panel.getByRole("button", { name: "Close" }).click();
  // Nothing there counts as "Not saved".
  await mainButton(page, "+ Install").waitFor();

  playTrial(home.data, { http: [{ route: "GET /agents/*/skills", status: 503 }] });
  await openAgent(page, "Otto", "Overview");
  await panel.getByText("The skills did not load.").waitFor();
  await page.getByRole("tab", { name: "Skills" }).click();
  await panel.getByText(REFUSED).waitFor();
  expect(await panel.textContent()).not.toMatch(/cite|tidy-dates|No skills yet/);
  expect(await panel.locator("button:enabled").allTextContents()).toEqual(["Try again"]);
  playTrial(home.data, {});
  await mainButton(page, "Try again").click();
  await page.getByRole("heading", { name: "Skills (4)" }).waitFor();
  await mainButton(page, "Skill directories").click();
  expect(await page.getByLabel("Extra skill directories").inputValue()).toBe("");

  // A plugin's skill can be read, and nothing else; its name is free for one of the agent's own.
  await mainButton(page, /^release-notes/).click();
  await panel.getByText("Do as the plugin says.").waitFor();
  expect(await mainButton(page, /^(Edit|Remove) release-notes/).count()).toBe(0);
  await mainButton(page, "+ Create").press("Enter");
  await page.keyboard.type("Release Notes");
  await panel.getByLabel("Description").fill("Our own");
  await panel.getByLabel("Instructions", { exact: true }).fill("Keep them short.");
  await mainButton(page, "Create").click();
  await panel.getByText("A skill's name can only have lowercase").waitFor();
  await panel.getByLabel("Name", { exact: true }).fill("release-notes");
  await pressKeys(page, "Enter");
  await mainButton(page, "Edit release-notes").waitFor();
  await focusReaches(mainButton(page, "+ Create"));
});

test("memories and browser profiles are changed, and a refusal loses nothing", async () => {
  const { page, home } = await startWithCrew();
  const dialog = page.getByRole("dialog");
  await openAgent(page, "Mira", "Memory");
  await page.getByPlaceholder("Filter memories…").fill("HEAT");
  await page.getByText("1 of 7 memories match").waitFor();
  await pressKeys(page, "Tab", "Enter", "Tab", "Enter");
  await dialog.getByLabel("Description").fill("The study is due in May");
  playTrial(home.data, { http: [{ route: "PUT /agents/*/memory/*", status: 503, times: 1 }] });
  await dialog.getByRole("button", { name: "Save" }).press("Enter");
  await dialog.getByText(REFUSED).waitFor();
  await pressKeys(page, "Enter");
  await mainButton(page, /^heat-pumps The study is due in May/).waitFor();
  expect(hqRequests(home.data, /^PUT .*memory/).at(-1)?.body).toEqual({
    description: "The study is due in May",
    type: "project",
    content: expect.stringContaining("Three makers are left."),
  });
  await focusReaches(mainButton(page, "Edit"));
  await pressKeys(page, "Tab", "Enter");
  await page.getByText("No memories match “HEAT”.").waitFor();
  await page.getByLabel("Automatic memory").click();
  await expect.poll(() => page.getByLabel("Automatic memory").isChecked()).toBe(false);

  await page.getByRole("tab", { name: "Browser" }).click();
  const library = mainButton(page, 'Delete profile "library"');
  const remove = async () => {
    await library.press("Enter");
    await page.getByRole("dialog", { name: 'Delete profile "library"?' }).waitFor();
    await pressKeys(page, "Tab", "Enter");
  };
  await page.getByText("Last used 3h ago · 17.5 MB").waitFor();
  playTrial(home.data, { http: [{ route: "DELETE /agents/*", status: 503, times: 1 }] });
  await remove();
  await page.getByText(REFUSED).waitFor();
  await remove();
  await library.waitFor({ state: "detached" });
  await focusReaches(page.getByRole("listitem").filter({ hasText: "newspapers" }));
  await expect
    .poll(() => hqRequests(home.data, /^DELETE .*profiles/).map(({ status }) => status))
    .toEqual([503, 200]);
});

test("what an agent writes while it is being edited outlives the save, or is asked about", async () => {
  const { page, api } = await startWithCrew();
  const mira = (await api.agentsList()).find(({ name }) => name === "Mira")?.id ?? "";
  const skill = async () => (await api.skillsGet(mira, "cite"))?.content;
  await openAgent(page, "Mira", "Skills");
  await mainButton(page, "Edit cite").click();
  const editor = page.getByLabel("Instructions of cite");
  const text = await editor.inputValue();
  await editor.fill(`Always cite.\n${text}`);
  await api.skillsUpdateContent(mira, "cite", `${text}\nNo footnotes.`);
  await mainButton(page, "Save").click();
  await editor.waitFor({ state: "detached" });
  expect(await skill()).toBe(`Always cite.\n${text}\nNo footnotes.`);

  await mainButton(page, "Edit cite").click();
  await editor.fill("Ours");
  await api.skillsUpdateContent(mira, "cite", "Theirs");
  await mainButton(page, "Save").click();
  await page.getByRole("alert").getByText("Save again to replace the new text: “Theirs”").waitFor();
  expect([await skill(), await editor.inputValue()]).toEqual(["Theirs", "Ours"]);
  await mainButton(page, "Save").click();
  await expect.poll(skill).toBe("Ours");

  await page.getByRole("tab", { name: "Memory" }).click();
  await mainButton(page, /^heat-pumps/).click();
  await mainButton(page, "Edit").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Description").fill("Pumps");
  const memory = { description: "The study", type: "project", content: "Two makers are left." };
  await api.memoryPut(mira, "heat-pumps", memory);
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByText("Save again to replace the new text: “The study”").waitFor();
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.waitFor({ state: "detached" });
  expect(await api.memoryGet(mira, "heat-pumps")).toMatchObject({
    ...memory,
    description: "Pumps",
  });
});

test("every configuration card works by keyboard alone", async () => {
  const { page, home, api, control } = await startWithCrew();
  await api.credentialsSet("anthropic-api-key:default", "sk-ant-secret");
  const patches = () => hqRequests(home.data, /^PUT \/agents\//).map(({ body }) => body);
  const use = async (target: Locator, ...keys: string[]) => {
    await tabTo(page, target);
    await pressKeys(page, ...keys);
  };
  const open = (title: string) => use(mainButton(page, new RegExp(`^${title}`)), "Enter");
  const save = async (title: string, patch: object) => {
    await use(mainButton(page, "Save"), "Enter");
    await focusReaches(mainButton(page, new RegExp(`^${title}`)));
    expect(patches().at(-1)).toMatchObject(patch);
  };
  await openAgent(page, "Pablo", "Configuration");

  await open("Models");
  await use(mainButton(page, "+ Add fallback"), "Enter", "Enter");
  const remove = mainButton(page, "Remove fallback");
  await remove.last().press("Enter");
  await expect.poll(() => remove.count()).toBe(1);
  await use(remove, "Enter");
  await remove.waitFor({ state: "detached" });
  await save("Models", { fallbackModels: [] });

  await open("System Prompt");
  await use(page.getByRole("textbox", { name: "System Prompt" }), "Control+a", "x");
  await save("System Prompt", { systemPrompt: "x" });

  await open("Tools");
  await use(page.getByRole("checkbox", { name: /^Shell/ }), "Space");
  await save("Tools", { tools: expect.not.arrayContaining(["bash"]) });

  const offer = page.getByRole("tabpanel").getByRole("combobox");
  for (const kind of ["Connectors", "Plugins", "Providers"]) {
    const before = patches().length;
    await open(kind);
    // An arrow must choose nothing. The list that it opens is the system's own and shows only in
    // the active window, which among several flows may be another's: so the choice is made for it.
    await use(offer, "ArrowDown");
    expect(await mainButton(page, /^Remove /).count()).toBe(0);
    await offer.blur();
    await offer.selectOption({ index: 1 });
    await mainButton(page, /^Remove /).press("Enter");
    await expect.poll(() => patches().length).toBe(before + 2);
    await page
      .locator("section:focus")
      .getByRole("button", { name: new RegExp(`^${kind}`) })
      .waitFor();
  }

  await open("Swarm");
  await use(page.getByLabel("Max run seconds"), "7");
  await save("Swarm", { swarm: { maxRunSeconds: 7 } });

  await open("Messages Sends and accepts messages from other agents");
  await use(page.getByLabel("Can message other agents"), "Space");
  await save("Messages Accepts messages, does not send them", {
    messaging: { send: false, receive: true },
  });

  await open("Working Directory");
  await use(mainButton(page, "Browse…"), "Enter");
  await expect.poll(() => control.boxes()).toHaveLength(1);
  await control.chooseFolder(home.data);
  await mainButton(page, "Reset to auto-generated").waitFor();
  await save("Working Directory", { workspace: home.data });
});
