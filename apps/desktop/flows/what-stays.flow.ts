import { cpSync, globSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { AFTER_SETUP, type RunningApp, startApp } from "./support/app.ts";
import { conversation, endOfReply, newChat, send, startChat } from "./support/chat.ts";
import { button, mainButton } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { playTrial } from "./support/hq-trial.ts";

const hqFolder = ({ home }: RunningApp): string => {
  const [file = ""] = globSync(join(home.data, "orvanta/*/hq.db"));
  return join(file, "..");
};

test("a backup that is put back shows up in the open chat, and what is written then stays", async () => {
  const app = await startChat();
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
  await said("Since then").waitFor();
});

test.for([
  ["was removed", (lock: string) => rmSync(lock)],
  [
    "came from another computer",
    (lock: string) => writeFileSync(lock, JSON.stringify({ pid: 1, startedAt: "", computer: "b" })),
  ],
] as const)("an HQ whose lock %s is found again", async ([, change]) => {
  const first = await startChat();
  await send(first, "Here I am");
  await endOfReply(first);
  change(join(hqFolder(first), "hq.lock"));
  await first.end();
  const { page } = await startApp({ home: first.home });
  await button(page, "Here I am").click();
  await conversation({ page } as RunningApp)
    .getByText("Here I am", { exact: true })
    .waitFor();
});

test("the chats of a removed agent can be deleted, and nobody can read them any more", async () => {
  const app = await startApp({
    settings: AFTER_SETUP,
    env: { ORVANTA_HQ_REQUEST_LOG: "" },
  });
  const { page, api, home } = app;
  playTrial(home.data, { speed: 20 });
  await api.agentsCreate({ name: "Mira", model: "", systemPrompt: "", tools: [] });
  await mainButton(page, /^Mira/).click();
  const secrets = ["the plums of Vilnius", "the pears of Tartu"];
  for (const secret of secrets) {
    await send(app, `Remember ${secret}`);
    await endOfReply(app);
    if (secret === secrets[0]) await newChat(app, "Mira");
  }
  const filesWith = (text: string) =>
    globSync(join(home.data, "**/*")).filter(
      (file) =>
        statSync(file, { throwIfNoEntry: false })?.isFile() && readFileSync(file).includes(text),
    );
  expect(filesWith(secrets[0] ?? "")).not.toEqual([]);

  const mira = (await api.agentsList()).find(({ name }) => name === "Mira");
  await api.agentsRemove(mira?.id ?? "");
  await button(page, "Delete conversation").click();
  await button(page, "Yes").click();
  await button(page, "Browse conversations").click();
  const first = page.getByRole("dialog").getByText(/^Remember the plums/);
  await first.hover();
  await button(page, /^Delete Remember the plums/).click();
  await button(page, "Delete").click();
  await first.waitFor({ state: "detached" });
  for (const secret of secrets) expect(filesWith(secret)).toEqual([]);
});
