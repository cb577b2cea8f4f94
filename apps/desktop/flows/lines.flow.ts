import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startLine } from "../src/main/hq-connection/testing/line.ts";
import { openAgent } from "./support/agent-page.ts";
import { AFTER_SETUP, startApp } from "./support/app.ts";
import { conversation, endOfReply, openChat, send } from "./support/chat.ts";
import { button, mainButton } from "./support/controls.ts";
import { hqFrames, hqRequests } from "./support/hq-requests.ts";
import { playTrial, playTrialIn } from "./support/hq-trial.ts";
import { whenDone } from "./support/ownership.ts";
import { relayEnv as env, startRemoteHq } from "./support/remote-hq.ts";
import { openSettings } from "./support/settings.ts";

const patience = { timeout: 60_000 };

test("what is on its way when the network changes arrives once, and is soon known", async () => {
  const { fields, relay, dataDir } = await startRemoteHq("Ada");
  const line = await startLine(Number(new URL(relay.url).port));
  whenDone(line.close);
  const app = await startApp({ settings: AFTER_SETUP, env });
  const { page } = app;
  await openSettings(page, "General");
  await button(page, "Change HQ").click();
  await button(page, /^Connect existing HQ/).click();
  const url = fields["Management URL"].replace(/\d+$/, String(line.port));
  for (const [label, text] of Object.entries({ ...fields, "Management URL": url })) {
    await page.getByLabel(label, { exact: true }).fill(text);
  }
  await button(page, "Test connection").click();
  await page.getByText("Connection looks good").waitFor();
  await button(page, "Use this HQ").click();
  await button(page, "Ada").waitFor(patience);
  await openAgent(page, "Ada", "Overview");

  playTrialIn(dataDir, { http: [{ route: "POST /agents/*/disable", delayMs: 500 }] });
  const log = () => readFileSync(join(dataDir, "requests.jsonl"), "utf8");
  const eventStreams = () => log().split('"/events"').length;
  const before = eventStreams();
  await mainButton(page, "Disable").click();
  line.fallSilent();
  await expect.poll(() => mainButton(page, "Enable").isEnabled(), { timeout: 15_000 }).toBe(true);

  await mainButton(page, "Enable").click();
  await mainButton(page, "Chat").click();
  await send(app, "Hello");
  await endOfReply(app);
  line.fallSilent();
  await send(app, "Still there?");
  await conversation(app).getByText("You wrote: “Still there?”").waitFor({ timeout: 20_000 });
  expect(log().split('"text":"Still there?"')).toHaveLength(2);
  // The chat's heartbeat ends all that has died with it.
  await expect.poll(eventStreams).toBe(before + 1);
});

test("a slow answer about its health takes no HQ away that works", async () => {
  const app = await openChat(1);
  const { data } = app.home;
  const polls = () => hqRequests(data, "GET /health").length;
  const connections = () => hqFrames(data, "subscribe_conversation").length;
  const before = connections();
  playTrial(data, { speed: 1, http: [{ route: "GET /health", delayMs: 2500 }] });
  await send(app, "/stream 60 10");
  const slowPolls = polls() + 1;
  await expect.poll(polls, patience).toBeGreaterThan(slowPolls);
  expect(await app.api.gatewayGetStatus()).toBe("healthy");
  await endOfReply(app);
  await send(app, "Still there?");
  await conversation(app).getByText("You wrote: “Still there?”").waitFor();
  expect(connections()).toBe(before);
});
