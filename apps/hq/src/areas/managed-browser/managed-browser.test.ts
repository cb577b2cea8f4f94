import type { BrowserProfile, BrowserStatus } from "@orvanta/desktop/shared/hq.ts";
import { expect, it, onTestFinished } from "vitest";
import { messageTo, startTestHq, type TestHq } from "../../testing/test-hq.ts";

const statusOf = async (hq: TestHq) =>
  (await hq.request<BrowserStatus>("GET", "/browser/status")).body;

async function play(hq: TestHq, command: string) {
  const conversation = await hq.newConversation();
  (await hq.follow(conversation)).send(messageTo(conversation, command));
  return conversation.agentId;
}

it("a download that broke off can be tried again, and its browser is still there after a restart", async () => {
  const first = await startTestHq();
  await play(first, "/broken-browser");
  await expect.poll(async () => (await statusOf(first)).unverifiedReason).toBe("failed");
  for (const end of ["failed", "done"]) {
    await first.request("POST", "/browser/install");
    await expect.poll(async () => (await statusOf(first)).install.state).toBe(end);
  }
  first.close();

  const second = await startTestHq({}, first.dataDir);
  onTestFinished(second.remove);
  expect(await statusOf(second)).toMatchObject({ source: "managed", unverifiedPath: null });
});

it("a profile can be deleted, once", async () => {
  const hq = await startTestHq();
  onTestFinished(hq.remove);
  const path = `/agents/${await play(hq, "/profiles")}/browser/profiles`;
  const names = async () =>
    (await hq.request<{ profiles: BrowserProfile[] }>("GET", path)).body.profiles.map(
      ({ name }) => name,
    );
  await expect.poll(names).toEqual(["library", "newspapers"]);
  const remove = async () => (await hq.request("DELETE", `${path}/library`)).status;
  expect([await remove(), await remove(), await names()]).toEqual([200, 404, ["newspapers"]]);
});

it("an open browser ends with its chat and with its agent", async () => {
  const hq = await startTestHq();
  onTestFinished(hq.remove);
  const open = async () => (await statusOf(hq)).liveSessions;
  const agentId = await play(hq, "/browser");
  await expect.poll(open).toBe(1);
  const chat = async () => (await hq.client.listConversations({})).items[0];
  await expect.poll(async () => (await chat())?.status).toBe("idle");
  const { id = "", revision = 0 } = (await chat()) ?? {};
  await hq.client.deleteConversation(id, revision);
  expect(await open()).toBe(0);

  await play(hq, "/browser");
  await expect.poll(open).toBe(1);
  await hq.client.removeAgent(agentId);
  expect(await open()).toBe(0);
});
