/*
 * Plays trials against one HQ that all the tests here share, and checks what clients see and what
 * the request log keeps. A test writes a trial with setTrial, which replaces the one before, and
 * the HQ goes by it from then on. Chats, agents and the log outlast a test, so the order counts:
 * the first one expects the exact list of requests since the start. The log is written only if
 * ORVANTA_HQ_REQUEST_LOG is set for the run.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { messageTo, startTestHq, type TestHq } from "../testing/test-hq.ts";
import type { Trial } from "./trial-file.ts";

let hq: TestHq;
beforeAll(async () => {
  hq = await startTestHq();
});
afterAll(() => hq.remove());

test("a route answers as told, as often as told, and everything stands in the log", async () => {
  // Only the first fault has a limit: one call uses it up, so the second listAgents gets the real
  // answer, while the other two last until the trial is replaced.
  hq.setTrial({
    http: [
      { route: "GET /agents", status: 503, times: 1 },
      { route: "GET /health", change: { contractVersion: 2 } },
      { route: "GET /conversations*", drop: true },
    ],
  });
  await expect(hq.client.listAgents()).rejects.toMatchObject({
    status: 503,
    apiError: { code: "unavailable" },
  });
  expect(await hq.client.listAgents()).toHaveLength(1);
  expect(await hq.client.health()).toMatchObject({ status: "healthy", contractVersion: 2 });
  await expect(hq.client.listConversations()).rejects.toThrow("HQ did not answer");
  hq.setTrial({});
  expect((await hq.client.health()).contractVersion).toBe(1);

  await hq.client.setCredential("openai-api-key:default", "key-secret");
  const log = readFileSync(join(hq.dataDir, "requests.jsonl"), "utf8");
  const entries = log
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
  expect(entries.map(({ path, status }) => `${path} ${status}`)).toEqual([
    "/agents 503",
    "/agents 200",
    "/health 200",
    "/conversations broken off",
    // A read that breaks off is asked once more.
    "/conversations broken off",
    "/health 200",
    "/credentials/provider/openai/default 200",
  ]);
  expect(log).not.toContain("key-secret");
});

test("an answer is lost after the change is made, and a refused request is logged whole", async () => {
  hq.setTrial({ http: [{ route: "POST /agents", loseAnswer: true }] });
  await expect(hq.request("POST", "/agents", { name: "Ada" })).rejects.toThrow("fetch failed");
  expect((await hq.client.listAgents()).map(({ name }) => name)).toContain("Ada");

  // No such route exists, yet the body is logged; env is replaced at any depth, here inside a
  // list.
  await hq.request("POST", "/nowhere", [{ name: "mail", env: { KEY: "env-secret" } }]);
  const log = readFileSync(join(hq.dataDir, "requests.jsonl"), "utf8");
  expect(log).toContain('"status":404,"body":[{"name":"mail","env":"(left out)"}]');
});

test("frames are left out and sockets closed where the trial says so", async () => {
  const conversation = await hq.newConversation();
  // Frame 3 is held back and the socket closes after 6, so 1, 2, 4, 5 and 6 arrive. Both faults
  // work once, so the second socket, which asks for what came after 2, gets 3 first.
  hq.setTrial({ frames: { skip: [3], closeAfter: { seq: 6, code: 1011 } } });
  const chat = await hq.follow(conversation);
  chat.send(messageTo(conversation, "Hello"));
  expect((await chat.closed).code).toBe(1011);
  expect(
    chat
      .stream()
      .map(({ seq }) => seq)
      .slice(0, 5),
  ).toEqual([1, 2, 4, 5, 6]);
  const again = await hq.follow(conversation, 2);
  expect((await again.frame("event")).seq).toBe(3);
});

test("a scenario of the trial decides what the agent does with a message", async () => {
  const conversation = await hq.newConversation();
  const refusal = { code: "rate_limited", error: "Too fast.", retryable: true } as const;
  // The refusal has times 1, so the first message is turned away and the second, with an id of its
  // own, reaches the scenario, whose key is the text of the message.
  hq.setTrial({
    scenarios: { "2 + 2?": [{ say: "4" }] },
    commands: [{ type: "message", refuse: refusal, times: 1 }],
  });
  const chat = await hq.follow(conversation);
  chat.send(messageTo(conversation, "2 + 2?"));
  expect(await chat.frame("command_rejected")).toMatchObject(refusal);
  chat.send(messageTo(conversation, "2 + 2?"));
  await chat.frame("done");
  expect((await hq.client.getConversation(conversation.id)).lastMessagePreview).toBe("4");
});

test("a plain HQ keeps to itself what it may, and knows nothing again that comes twice", async () => {
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  hq.setTrial({ plain: true });
  expect(Object.keys(await hq.client.health())).toEqual([
    "status",
    "startedAt",
    "version",
    "contractVersion",
  ]);
  const requestId = randomUUID();
  // Both calls carry one requestId; a plain HQ puts a new one in its place each time, and so two
  // chats come of it.
  const create = () => hq.client.createConversation(conversation.agentId, requestId);
  expect((await create()).id).not.toBe((await create()).id);

  // Where there is nothing to say it says nothing.
  await hq.client.mcpSetAllowlist(["https://*"]);
  expect(await hq.client.mcpGetAllowlist()).toEqual(["https://*"]);

  const message = messageTo(conversation, "Hello");
  chat.send(message);
  await chat.frame("done");
  // The very same frame with the same id: a new messageTo would not be a repeat.
  chat.send(message);
  expect(await chat.frame("command_rejected")).toMatchObject({ id: message.id });
  hq.setTrial({});
});

test("an HQ whose log can't be written answers all the same", async () => {
  const log = join(hq.dataDir, "requests.jsonl");
  rmSync(log);
  // A folder in the place of the file makes the writes fail, whatever rights the tests run with.
  mkdirSync(log);
  expect(await hq.client.health()).toMatchObject({ status: "healthy" });
  rmdirSync(log);
});

test.each([
  [{ http: [{ rout: "GET /agents" }] }, "http.route"],
  [{ http: { route: "GET /agents" } }, "http"],
  [{ commands: [{ type: "hello", tims: 1 }] }, "commands.tims"],
  [{ frames: { skip: 7 } }, "frames.skip"],
  [{ sped: 2 }, "sped"],
])(
  "of a trial with a mistake nothing is played, and the log names the place: %j",
  async (trial, place) => {
    vi.spyOn(console, "error").mockReturnValue();
    const log = vi.spyOn(console, "warn").mockReturnValue();
    hq.setTrial(trial as Trial);
    expect(await hq.client.listAgents()).toBeInstanceOf(Array);
    // Once, though the HQ looks at the trial again and again: a file that hasn't changed isn't
    // read a second time.
    expect(log).toHaveBeenCalledExactlyOnceWith(`[read] unexpected value: trial.json.${place}`);
    hq.setTrial({});
  },
);
