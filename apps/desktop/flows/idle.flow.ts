import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { runningProcesses } from "../../../tools/system/processes.ts";
import { startApp } from "./support/app.ts";
import { conversation, endOfReply, openChat, send } from "./support/chat.ts";
import { sharedApp } from "./support/shared.ts";

test("the application rests on its first page, and in a chat after a reply", async () => {
  const chat = await openChat(1);
  await send(chat, "/stream 300 200");
  await expect.poll(async () => (await conversation(chat).innerText()).length).toBeGreaterThan(500);
  await endOfReply(chat);
  for (const { control } of [chat, await startApp()]) {
    const { pid } = await control.mainProcess();
    await expect.poll(() => processorShare(pid), { timeout: 20_000 }).toBeLessThan(0.1);
  }
});

test("a window that stays open for weeks holds nothing of what the screens in it have heard", async () => {
  const { page } = await sharedApp();
  const heard = await page.evaluateHandle(() => {
    // It could end itself, as that of a screen can.
    const listener = () => stop();
    const stop = window.api.onGatewayEvent(listener);
    stop();
    return new WeakRef(listener);
  });
  const devtools = await page.context().newCDPSession(page);
  const isHeld = async () => {
    await devtools.send("HeapProfiler.collectGarbage");
    return heard.evaluate((heard) => heard.deref() !== undefined);
  };
  await expect.poll(isHeld).toBe(false);
});

/** How much of a processor the application and its browser use during one second. */
async function processorShare(group: number): Promise<number> {
  const before = processorSeconds(group);
  await sleep(1000);
  return processorSeconds(group) - before;
}

const processorSeconds = (group: number) =>
  runningProcesses()
    .filter((each) => each.group === group)
    .reduce((sum, { seconds }) => sum + seconds, 0);
