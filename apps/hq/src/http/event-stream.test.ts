import { afterAll, beforeAll, expect, test } from "vitest";
import { BEARERS, messageTo, startTestHq, type TestHq } from "../testing/test-hq.ts";

let hq: TestHq;
beforeAll(async () => {
  hq = await startTestHq();
});
afterAll(() => hq.remove());

test("a change is one event line and one data line, at the start and end of a run and not for each word", async () => {
  const stop = new AbortController();
  const { body, headers } = await fetch(`${hq.baseUrl}/events`, {
    headers: { authorization: `Bearer ${BEARERS.management}` },
    signal: stop.signal,
  });
  expect(headers.get("content-type")).toBe("text/event-stream");
  const reader = body?.pipeThrough(new TextDecoderStream()).getReader();
  let text = "";
  const readUntil = async (part: string) => {
    while (!text.includes(part)) text += (await reader?.read())?.value ?? "";
  };

  const conversation = await hq.newConversation();
  const changed = `event: conversation:changed\ndata: {"conversationId":"${conversation.id}"}\n\n`;
  await readUntil(changed);
  const chat = await hq.follow(conversation);
  chat.send(messageTo(conversation, "Hello"));
  await chat.frame("done");
  await hq.client.updateAgent(conversation.agentId, { systemPrompt: "Be brief." });
  await readUntil("event: agent:config-changed\ndata: {}\n\n");
  expect(text.split(changed)).toHaveLength(4);
  stop.abort();
});
