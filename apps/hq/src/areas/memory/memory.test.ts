/*
 * Runs the memory scenario on one HQ, then starts a second on the same data folder and reads the
 * memories and the setting back.
 */
import { expect, it, onTestFinished } from "vitest";
import { messageTo, startTestHq } from "../../testing/test-hq.ts";

it.each([
  [true, [{ name: "date-format" }, { name: "tone", description: "Answers are short" }]],
  [false, []],
])("with automatic memory %s, what the agent saved outlasts a restart", async (enabled, kept) => {
  // The first HQ is only closed, not removed, because the second needs its folder; the second
  // one's clean-up is registered instead.
  const first = await startTestHq();
  const conversation = await first.newConversation();
  const memory = `/agents/${conversation.agentId}/memory`;
  await first.request("PATCH", `${memory}/config`, { enabled });
  const chat = await first.follow(conversation);
  chat.send(messageTo(conversation, "/memory"));
  await chat.frame("done");
  first.close();

  const second = await startTestHq({}, first.dataDir);
  onTestFinished(second.remove);
  // Arrays must match in length too, so two entries also prove that "old-address" was forgotten.
  expect((await second.request("GET", memory)).body).toMatchObject(kept);
  expect((await second.request("GET", `${memory}/config`)).body).toEqual({
    enabled,
    sweep: "auto",
  });
});
