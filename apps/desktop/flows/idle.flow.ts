import { globSync, readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { startApp } from "./support/app.ts";
import { conversation, endOfReply, send, startChat } from "./support/chat.ts";

test("the application rests on its first page, and in a chat after a reply", async () => {
  const chat = await startChat(1);
  await send(chat, "/stream 300 200");
  await expect.poll(async () => (await conversation(chat).innerText()).length).toBeGreaterThan(500);
  await endOfReply(chat);
  for (const { control } of [chat, await startApp()]) {
    const { pid } = await control.mainProcess();
    await expect.poll(() => processorShare(pid), { timeout: 20_000 }).toBeLessThan(0.1);
  }
});

/** How much of a processor the application and its browser use during one second. */
async function processorShare(group: number): Promise<number> {
  const before = processorSeconds(group);
  await sleep(1000);
  return processorSeconds(group) - before;
}

function processorSeconds(group: number): number {
  const ticks = globSync("/proc/[0-9]*/stat").map((file) => {
    const [, , processGroup, ...rest] = fieldsAfterName(file);
    // Time in the program and in the system, fields 14 and 15 of the file.
    return Number(processGroup) === group ? Number(rest[8]) + Number(rest[9]) : 0;
  });
  return ticks.reduce((sum, each) => sum + each, 0) / 100;
}

function fieldsAfterName(file: string): string[] {
  try {
    return readFileSync(file, "utf8").split(") ").at(-1)?.split(" ") ?? [];
  } catch {
    return []; // The process has just ended.
  }
}
