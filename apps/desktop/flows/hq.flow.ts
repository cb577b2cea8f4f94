import { randomUUID } from "node:crypto";
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { AFTER_SETUP, type RunningApp, startApp, startedAnew } from "./support/app.ts";
import { conversation, openChat, send } from "./support/chat.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { sharedApp } from "./support/shared.ts";

const withHq = async (app: RunningApp): Promise<RunningApp> => {
  // Answered as soon as the HQ has started.
  await app.api.agentsList();
  return app;
};
const startWithHq = async () => withHq(await startApp({ settings: AFTER_SETUP }));
const openWithHq = async () => withHq(await sharedApp());

const hqNames = (data: string) =>
  globSync(join(data, "orvanta/*/hq.json")).map(
    (file) => JSON.parse(readFileSync(file, "utf8")).displayName,
  );

test("a chat turn runs through the bridge, the next start finds the same HQ, and a quit with it ends both", async () => {
  const first = await startWithHq();
  const { api, home } = first;
  expect(await api.setupStatus()).toEqual({ state: "ready" });
  playTrial(home.data, { speed: 20 });

  const [agent] = await api.agentsList();
  const chat = await api.chatCreateConversation(agent?.id ?? "", randomUUID());
  const conversation = { id: chat.id, origin: chat.origin };
  const frames = await api.listen("onChatFrame");
  await api.chatSubscribeConversation(conversation, 0);
  await api.chatSend(conversation, randomUUID(), "Hello");
  await expect.poll(async () => (await frames()).at(-1)?.[0].type).toBe("done");

  const running = runningHqs(home.data);
  expect(running).toHaveLength(1);
  await first.end();
  const second = await startApp({ home });
  await second.api.agentsList();
  expect(runningHqs(home.data)).toEqual(running);
  expect((await second.api.chatListConversations()).items).toHaveLength(1);

  // Even when the HQ listens to nothing.
  playTrial(home.data, { http: [{ route: "*", drop: true }], process: { ignoreShutdown: true } });
  const { control } = second;
  const stopping = await second.api.listen("onHqStopping");
  await control.clickTrayItem("Quit orvanta…");
  await control.clickTrayItem("Quit orvanta…");
  await expect.poll(() => control.boxes()).toMatchObject([{ message: "Quit orvanta?" }]);
  await control.answerBox("Quit and stop HQ");
  await expect.poll(stopping).toHaveLength(1);
  // Whoever can't wait must not leave the HQ behind.
  await second.page.keyboard.press("Control+q");
  expect(await second.exited).toBe(0);
  expect(runningHqs(home.data)).toEqual([]);
});

test("a lost HQ comes back by itself, and the reply that ended with it says so", async () => {
  const app = await openChat();
  const { api, home } = app;
  await send(app, "/wait 3600");
  await conversation(app).getByText("Let me think about it").waitFor();
  const [lost = 0] = runningHqs(home.data);
  process.kill(lost, "SIGKILL");
  const others = () => runningHqs(home.data).filter((pid) => pid !== lost);
  await expect.poll(others).toHaveLength(1);
  await expect.poll(async () => (await api.agentsList()).length).toBe(1);
  await conversation(app).getByText("Response interrupted").waitFor();
});

test("a window that is loaded while the HQ is gone needn't wait for it to come back by itself", async () => {
  const { api, home, output } = await openWithHq();
  const [pid = 0] = runningHqs(home.data);
  process.kill(pid, "SIGKILL");
  // A busy computer tells of it late.
  await expect.poll(output).toContain(`HQ pid ${pid} exited by itself`);
  expect(await api.setupStatus()).toEqual({ state: "ready" });
});

test("a silent HQ leaves its chats readable, and everything works when it answers again", async () => {
  const { api, home } = await openWithHq();
  const [agent] = await api.agentsList();
  const chat = await api.chatCreateConversation(agent?.id ?? "", randomUUID());
  await api.chatListConversations();

  playTrial(home.data, { http: [{ route: "*", drop: true }] });
  await expect.poll(() => api.gatewayGetStatus()).toBe("unhealthy");
  expect((await api.chatListConversations()).items).toMatchObject([{ id: chat.id, offline: true }]);
  const rename = () =>
    api.chatRenameConversation({ id: chat.id, origin: chat.origin }, chat.revision, "Plans");
  await expect(rename()).rejects.toMatchObject({ apiError: { code: "gateway_offline" } });

  playTrial(home.data, {});
  await expect.poll(() => api.gatewayGetStatus()).toBe("healthy");
  await expect.poll(async () => (await api.chatListConversations()).gatewayOnline).toBe(true);
  expect(await rename()).toMatchObject({ title: "Plans" });
});

test("the window follows an HQ that goes away and comes back", async () => {
  const { page, home } = await sharedApp();
  const newChat = page.getByRole("button", { name: "New chat with Robin" });
  await page.getByRole("button", { name: "Robin", exact: true }).hover();
  await newChat.click();
  await page.getByRole("region", { name: "Conversation" }).waitFor();
  await page.getByRole("img", { name: / · connected$/ }).waitFor();

  playTrial(home.data, { http: [{ route: "*", drop: true }] });
  await page.getByRole("img", { name: "disconnected" }).waitFor();
  await page.getByText("HQ offline. What you write goes out when it is back.").waitFor();
  await newChat.waitFor({ state: "detached" });

  playTrial(home.data, {});
  await page.getByRole("img", { name: / · connected$/ }).waitFor();
  await newChat.waitFor({ state: "attached" });
  await page.getByText("HQ offline").waitFor({ state: "detached" });
});

test("a minimised window leaves the HQ the time that a change takes", async () => {
  const { api, control, home } = await sharedApp();
  // The last of what the page reads at first: each answer shows that the HQ is there.
  await expect.poll(() => hqRequests(home.data, "GET /accounts")).not.toHaveLength(0);
  playTrial(home.data, { http: [{ route: "POST /plugins/install", delayMs: 12_000 }] });
  await control.minimizeWindow();
  const plugin = await api.plugins.install({ source: "git:someone/helper" });
  expect(plugin).toMatchObject({ name: "helper" });
});

test("an HQ that hangs is restarted, and the new one tells its version", async () => {
  const { api, home } = await openWithHq();
  const before = runningHqs(home.data);
  const { hqId } = await api.gatewayGetHqVersion();
  for (const pid of before) process.kill(pid, "SIGSTOP");
  await api.gatewayRestart(hqId);
  expect(runningHqs(home.data)).not.toEqual(before);
  expect(await api.gatewayGetHqVersion()).toMatchObject({
    canRestart: true,
    version: { relation: "same" },
    relay: "disabled",
  });
});

test("closing the window asks its page; a busy page goes to the tray, and the HQ lives on", async () => {
  const { page, api, control, home } = await openWithHq();
  await expect.poll(() => api.gatewayGetStatus()).toBe("healthy");
  const asked = await api.listen("onCloseRequested");
  const isBusy = page.waitForEvent("console", (message) => message.text() === "busy");
  const busy = page.evaluate(() => {
    console.info("busy");
    for (const end = Date.now() + 3000; Date.now() < end; );
  });
  await isBusy;
  await control.closeWindow();
  await control.closeWindow();
  await expect.poll(async () => (await control.windows())[0]?.visible).toBe(false);
  await busy;
  expect(await asked()).toHaveLength(1);
  expect(await control.notifications()).toMatchObject([{ title: "orvanta HQ is running" }]);
  expect(runningHqs(home.data)).toHaveLength(1);

  const lines = async () => (await control.tray())?.menu.map(({ label }) => label);
  expect(await lines()).toContain("Running · 1 agent");
  await control.clickTrayItem("Copy HQ name");
  expect(await lines()).toContain(`orvanta HQ · ${await control.clipboard()}`);
  await control.clickNotification("orvanta HQ is running");
  await expect.poll(async () => (await control.windows())[0]?.visible).toBe(true);
  // Nobody asks any more what closing the window means.
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("a reset HQ makes room for a new one, and the application begins anew", async () => {
  const app = await startWithHq();
  const { api, control, home } = app;
  const [name] = hqNames(home.data);

  const cancelled = Promise.all([api.hqReset(), api.hqReset()]);
  await expect.poll(control.boxes).toMatchObject([{ message: "Reset this HQ?" }]);
  await control.answerBox("Cancel");
  expect(await cancelled).toEqual([false, false]);
  expect(runningHqs(home.data)).toHaveLength(1);

  api.hqReset().catch(() => undefined);
  await expect.poll(control.boxes).toHaveLength(1);
  await control.answerBox("Reset HQ");
  const next = await startedAnew(app);
  expect(await next.api.setupStatus()).toEqual({ state: "needs-setup" });
  expect(hqNames(home.data)).toEqual([name, name]);
  expect(runningHqs(home.data)).toEqual([]);
});
