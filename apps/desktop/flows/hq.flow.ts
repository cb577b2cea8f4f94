import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { AFTER_SETUP, type RunningApp, startApp } from "./support/app.ts";
import { conversation, send, startChat } from "./support/chat.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { playTrial } from "./support/hq-trial.ts";

/** Waits as long as the HQ may take: the health is polled every 5 seconds. */
const eventually = { timeout: 20_000, interval: 100 };

const startWithHq = async (): Promise<RunningApp> => {
  const app = await startApp({ settings: AFTER_SETUP });
  // Answered as soon as the HQ has started.
  await app.api.agentsList();
  return app;
};

test("a first start waits for the wizard: no HQ, no keychain", async () => {
  const { api, home, output } = await startApp();
  expect(await api.setupStatus()).toEqual({ state: "needs-setup" });
  await expect.poll(output).toContain("[km] first-run detected (not configured)");
  expect(await api.logsRead("km")).toContain("INFO [km] first-run detected");
  expect(runningHqs(home.data)).toEqual([]);
});

test("a chat turn runs through the bridge, and the next start finds the same HQ", async () => {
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
  await expect.poll(async () => (await frames()).at(-1)?.[0].type, eventually).toBe("done");

  const running = runningHqs(home.data);
  expect(running).toHaveLength(1);
  await first.end();
  const second = await startApp({ home });
  await second.api.agentsList();
  expect(runningHqs(home.data)).toEqual(running);
  expect((await second.api.chatListConversations()).items).toHaveLength(1);
});

test("a lost HQ comes back by itself, and the reply that ended with it says so", async () => {
  const app = await startChat();
  const { api, home } = app;
  await send(app, "/wait 3600");
  await conversation(app).getByText("I think about it").waitFor();
  const [lost = 0] = runningHqs(home.data);
  process.kill(lost, "SIGKILL");
  const others = () => runningHqs(home.data).filter((pid) => pid !== lost);
  await expect.poll(others, eventually).toHaveLength(1);
  await expect.poll(async () => (await api.agentsList()).length, eventually).toBe(1);
  await conversation(app).getByText("Response interrupted").waitFor();
});

test("a silent HQ leaves its chats readable, and everything works when it answers again", async () => {
  const { api, home } = await startWithHq();
  const [agent] = await api.agentsList();
  const chat = await api.chatCreateConversation(agent?.id ?? "", randomUUID());
  await api.chatListConversations();

  playTrial(home.data, { http: [{ route: "*", drop: true }] });
  await expect.poll(() => api.gatewayGetStatus(), eventually).toBe("unhealthy");
  expect((await api.chatListConversations()).items).toMatchObject([
    { id: chat.id, offline: true, readOnly: true },
  ]);
  const rename = () =>
    api.chatRenameConversation({ id: chat.id, origin: chat.origin }, chat.revision, "Plans");
  await expect(rename()).rejects.toMatchObject({
    error: { apiError: { code: "gateway_offline" } },
  });

  playTrial(home.data, {});
  await expect.poll(() => api.gatewayGetStatus(), eventually).toBe("healthy");
  await expect.poll(async () => (await api.chatListConversations()).gatewayOnline).toBe(true);
  expect(await rename()).toMatchObject({ title: "Plans" });
});

test("closing the window asks its page; a busy page goes to the tray, and the HQ lives on", async () => {
  const { page, api, control, home } = await startWithHq();
  await expect.poll(() => api.gatewayGetStatus(), eventually).toBe("healthy");
  const asked = await api.listen("onCloseRequested");
  const busy = page.evaluate(() => {
    for (const end = Date.now() + 3000; Date.now() < end; );
  });
  await control.closeWindow();
  await control.closeWindow();
  await expect.poll(async () => (await control.windows())[0]?.visible, eventually).toBe(false);
  await busy;
  expect(await asked()).toHaveLength(1);
  expect(await control.notifications()).toMatchObject([{ title: "orvanta HQ is running" }]);
  expect(runningHqs(home.data)).toHaveLength(1);

  const lines = async () => (await control.tray())?.menu.map(({ label }) => label);
  expect(await lines()).toContain("Running · 1 agent · 0 phones");
  await control.clickTrayItem("Copy HQ name");
  expect(await lines()).toContain(`orvanta HQ · ${await control.clipboard()}`);
  await control.clickTrayItem("Open orvanta Desktop");
  await expect.poll(async () => (await control.windows())[0]?.visible).toBe(true);
});

test("quitting with the HQ ends both, even when the HQ listens to nothing", async () => {
  const { control, home, exited } = await startWithHq();
  playTrial(home.data, { http: [{ route: "*", drop: true }], process: { ignoreShutdown: true } });
  await control.clickTrayItem("Quit orvanta…");
  await expect.poll(() => control.boxes()).toMatchObject([{ message: "Quit orvanta?" }]);
  await control.answerBox("Quit and stop HQ");
  expect(await exited).toBe(0);
  expect(runningHqs(home.data)).toEqual([]);
});
