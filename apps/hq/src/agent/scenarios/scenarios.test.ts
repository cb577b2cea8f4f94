import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { connectChat } from "../../testing/chat-client.ts";
import { BEARERS, messageTo, startTestHq, type TestHq } from "../../testing/test-hq.ts";
import { SCENARIOS } from "../script.ts";

let hq: TestHq;
beforeAll(async () => {
  hq = await startTestHq({ speed: 200 });
});
afterAll(() => hq.remove());

const commands = ["/scenarios", ...SCENARIOS.map(({ command }) => command)];
const refused = ["/refused"];
const reconnecting = "/lost-connection";

test.concurrent.each(commands.filter((command) => command !== reconnecting))(
  "%s plays to its end, and the application accepts every frame",
  async (command) => {
    const conversation = await hq.newConversation();
    const chat = await hq.follow(conversation);
    const message = messageTo(
      conversation,
      command.startsWith("/stream") ? `${command} 50 300` : command,
    );
    chat.send(message);
    if (refused.includes(command)) return void (await chat.frame("command_rejected"));

    const ended = Promise.race([
      chat.frame("done", ({ runId }) => runId === message.id),
      chat.frame("error", ({ runId }) => runId === message.id),
    ]);
    if (command === "/ask") {
      for (const asked of [0, 1]) {
        const questions = () =>
          chat.stream().filter((one) => one.type === "event" && one.event.type === "question");
        await chat.frame("event", () => questions().length > asked);
        const question = questions()[asked];
        const questionId = question?.type === "event" ? String(question.event.id) : "";
        chat.send({ type: "answer", id: message.id, questionId, answer: "main" });
      }
    }
    if (command === "/subagent-question") {
      const { event } = await chat.frame("subagent_progress", (one) => "question" in one.event);
      const path = `/subagents/${event.subagentId}/resume`;
      const answer = await hq.request("POST", path, { message: "topic", requestId: randomUUID() });
      expect(answer.body).toEqual({ ok: true });
    }
    await ended;
  },
);

test("a reply whose connection breaks goes on without a gap", async () => {
  const conversation = await hq.newConversation();
  const first = await hq.follow(conversation);
  first.send(messageTo(conversation, reconnecting));
  expect((await first.closed).code).toBe(1011);

  const second = await connectChat(hq.chatAddress(BEARERS.chat));
  await second.hello();
  await second.subscribe(conversation, first.stream().length);
  await second.frame("done");
  const numbers = [...first.stream(), ...second.stream()].map(({ seq }) => seq);
  expect(numbers).toEqual(numbers.map((_, at) => at + 1));
});

test("a reply may be asked for in any length", async () => {
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  chat.send(messageTo(conversation, "/wait 5000000000"));
  await chat.frame("event");
});
