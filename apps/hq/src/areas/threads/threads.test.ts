import { setTimeout as delay } from "node:timers/promises";
import type { NeedsYouItem, ThreadDetail } from "@orvanta/desktop/shared/work.ts";
import { expect, onTestFinished, test } from "vitest";
import { messageTo, startTestHq } from "../../testing/test-hq.ts";

test("a thread is paused after six replies, waits for who is off when resumed, and stays closed", async () => {
  const hq = await startTestHq({ speed: 200 });
  onTestFinished(hq.remove);
  const conversation = await hq.newConversation();
  (await hq.follow(conversation)).send(messageTo(conversation, "/thread"));
  const needsYou = async () =>
    (await hq.request<{ items: NeedsYouItem[] }>("GET", "/needs-you")).body.items;
  await expect.poll(needsYou).toMatchObject([{ kind: "thread" }]);

  const path = `/threads/${(await needsYou())[0]?.ref.threadId}`;
  const detail = async () => (await hq.request<ThreadDetail>("GET", path)).body;
  const delivered = async () =>
    (await detail()).messages.filter(({ status }) => status === "delivered").length;
  expect((await detail()).thread).toMatchObject({ state: "paused", pausedReason: "hop_limit" });
  expect((await detail()).messages.at(-1)).toMatchObject({ reason: "thread_paused" });
  expect(await delivered()).toBe(7);

  const turn = async (state: "disable" | "enable") => {
    for (const { agentId } of (await detail()).thread.participants) {
      await hq.request("POST", `/agents/${agentId}/${state}`);
    }
  };
  await turn("disable");
  expect((await hq.request("POST", `${path}/resume`)).body).toMatchObject({ state: "open" });
  await delay(100);
  expect((await detail()).messages.at(-1)).toMatchObject({ status: "queued" });
  await turn("enable");
  await expect.poll(delivered).toBe(10);
  expect(await needsYou()).toEqual([]);
  const { items } = await hq.client.getConversationMessages(conversation.id);
  expect(items.filter(({ origin }) => origin === "agent")).toHaveLength(5);

  expect((await hq.request("POST", `${path}/close`)).body).toMatchObject({ state: "closed" });
  expect((await hq.request("POST", `${path}/resume`)).status).toBe(409);
});
