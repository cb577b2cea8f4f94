/*
 * Asks a question in a chat, lets a wake-up run pass through the same chat, and checks that the
 * question still waits until the user writes again.
 */
import { expect, onTestFinished, test } from "vitest";
import { messageTo, startTestHq } from "../testing/test-hq.ts";

test("a question outlasts other senders' turns and goes with the user's next message", async () => {
  const hq = await startTestHq({ speed: 200 });
  onTestFinished(hq.remove);
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  // The run of a message carries the message's id, which tells its "done" from that of other runs.
  const say = (text: string) => {
    const message = messageTo(conversation, text);
    chat.send(message);
    return chat.frame("done", ({ runId }) => runId === message.id);
  };
  await say("/wake 600");
  await say("/question");
  const asked = await hq.needsYou();
  expect(asked).toMatchObject([{ kind: "question", title: "Robin has 2 questions for you" }]);

  // 600,000 ms are the 600 seconds asked for above, so the wake-up falls due without waiting.
  hq.setTrial({ clockAheadMs: 600_000 });
  // Nobody sent this run from here, so its id has to be learnt from the "accepted" frame.
  const { runId } = await chat.frame("accepted", ({ origin }) => origin === "wake");
  await chat.frame("done", (frame) => frame.runId === runId);
  expect(await hq.needsYou()).toEqual(asked);
  await say("Never mind.");
  expect(await hq.needsYou()).toEqual([]);
});
