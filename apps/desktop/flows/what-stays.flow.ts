import { cpSync, globSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { type RunningApp, startApp } from "./support/app.ts";
import { conversation, endOfReply, messageBox, newChat, openChat, send } from "./support/chat.ts";
import { startTestCloud } from "./support/cloud.ts";
import { button, mainButton } from "./support/controls.ts";
import { nameHq, signUp, skipPhone } from "./support/first-run.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { playTrial } from "./support/hq-trial.ts";
import { sharedApp } from "./support/shared.ts";

const hqFolder = ({ home }: RunningApp): string => {
  const [file = ""] = globSync(join(home.data, "orvanta/*/hq.db"));
  return join(file, "..");
};

/** Also in the browser's own, which hold some texts with two bytes for each letter. */
const filesIn = (folder: string, text: string): string[] =>
  globSync(join(folder, "**/*")).filter((file) => {
    // Only the HQ of tests keeps it.
    if (file.endsWith("requests.jsonl")) return false;
    if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return false;
    const content = readFileSync(file);
    return content.includes(text) || content.includes(text, 0, "utf16le");
  });

test("a backup that is put back shows up in the open chat, and what is written then stays", async () => {
  const app = await openChat();
  const folder = hqFolder(app);
  const backup = join(app.home.folder, "backup");
  const said = (text: string) => conversation(app).getByText(text, { exact: true });
  await send(app, "Before the backup");
  await endOfReply(app);
  cpSync(folder, backup, { recursive: true });
  await send(app, "After the backup");
  await endOfReply(app);

  for (const name of ["hq.db", "hq.db-wal", "hq.lock", "ports.json"]) {
    cpSync(join(backup, name), join(folder, name));
  }
  await said("After the backup").waitFor({ state: "detached" });
  await said("Before the backup").waitFor();
  await send(app, "Since then");
  await endOfReply(app);

  process.kill(runningHqs(app.home.data)[0] ?? 0, "SIGKILL");
  await expect.poll(() => runningHqs(app.home.data)).toEqual([]);
  await app.page.reload();
  // At first the page shows what the application remembers.
  await send(app, "And now");
  await endOfReply(app);
  await said("Since then").waitFor();
});

test("the chats of a removed agent can be deleted, and nobody can read them any more", async () => {
  const app = await sharedApp();
  const { page, api, home } = app;
  playTrial(home.data, { speed: 20 });
  // A page that just begins may not hear of another agent.
  await mainButton(page, /^Robin/).waitFor();
  await api.agentsCreate({ name: "Mira", model: "", systemPrompt: "", tools: [] });
  await mainButton(page, /^Mira/).click();
  const secrets = ["the plums of Vilnius", "the pears of Tartu"];
  for (const secret of secrets) {
    await send(app, `Remember ${secret}`);
    await endOfReply(app);
    if (secret === secrets[0]) await newChat(app, "Mira");
  }
  const filesWith = (text: string) => filesIn(home.data, text);
  expect(filesWith(secrets[0] ?? "")).not.toEqual([]);

  const mira = (await api.agentsList()).find(({ name }) => name === "Mira");
  await api.agentsRemove(mira?.id ?? "");
  await button(page, "Delete conversation").click();
  await button(page, "Yes").click();
  await button(page, "Browse conversations").click();
  const first = page.getByRole("dialog").getByText(/Remember the plums/);
  await first.hover();
  await button(page, /^Delete Remember the plums/).click();
  // Sooner it would be taken for the rest of a double click.
  await setTimeout(500);
  await button(page, "Delete").click();
  await first.waitFor({ state: "detached" });
  for (const secret of secrets) await expect.poll(() => filesWith(secret)).toEqual([]);
});

test("words that were taken back and an account that was left are nowhere", async () => {
  const cloud = await startTestCloud();
  const app = await startApp({ env: cloud.applicationEnv });
  const { page, home } = app;
  await signUp(page, cloud);
  await nameHq(page, "Attic Mac");
  await skipPhone(page);
  await button(page, "Do this later").click();
  await button(page, "Open orvanta").click();
  // Only now the browser asks for what it could keep.
  await page.reload();
  await newChat(app);
  await messageBox(app).fill("the plums of Vilnius");
  // It writes down what a page holds every few seconds.
  await setTimeout(4000);
  await messageBox(app).fill("");
  await page.evaluate(() => {
    location.hash = "#/settings";
  });
  await button(page, "Sign out").click();
  await button(page, "Sign out").waitFor({ state: "detached" });
  await setTimeout(4000);
  expect(filesIn(home.data, "the plums of Vilnius")).toEqual([]);
  expect(filesIn(home.data, "ada@example.test")).toEqual([]);
});
