/*
 * Checks over HTTP and chat what the areas promise together: their state survives a restart,
 * removed agents and deleted chats leave nothing astray, odd input is answered without a server
 * error, and secrets stay out of the request log. Each test gets its own HQ in `hq`, which the
 * restart test replaces with a second one on the same data directory. Slash commands set the
 * scenes, and the helpers wait for a reply to end before the test looks at the result.
 */
import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { HqConversationSummary } from "@orvanta/desktop/shared/conversations.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BEARERS, messageTo, startTestHq, type TestHq } from "../testing/test-hq.ts";

let hq: TestHq;

beforeEach(async () => {
  hq = await startTestHq();
});

// This removes whichever HQ `hq` holds by now, so a test that restarts must assign the new one to
// it.
afterEach(() => {
  hq.remove();
  vi.restoreAllMocks();
});

const read = async <Body = unknown>(path: string) => (await hq.request<Body>("GET", path)).body;

async function play(conversation: HqConversationSummary, ...commands: string[]) {
  const chat = await hq.follow(conversation);
  for (const command of commands) {
    // Waiting for the `done` of this very message keeps the commands in order, and skips the end
    // of an earlier reply.
    const message = messageTo(conversation, command);
    chat.send(message);
    await chat.frame("done", ({ id }) => id === message.id);
  }
  return chat;
}

async function deleteConversation(id: string) {
  // The delete names the revision it was based on, quoted as an entity tag, so the current one has
  // to be read first.
  const { revision } = await hq.client.getConversation(id);
  const headers = { authorization: `Bearer ${BEARERS.management}`, "if-match": `"${revision}"` };
  return (await fetch(`${hq.baseUrl}/conversations/${id}`, { method: "DELETE", headers })).status;
}

test("what the crew brought survives a restart, and goes with its agents", async () => {
  const errors = vi.spyOn(console, "error");
  await play(await hq.newConversation(), "/crewlet");
  // The first agent was there before "/crewlet", so the crew is everyone after it.
  const crew = (await hq.client.listAgents()).slice(1);
  const paths = [
    ...["/agents", "/channels", "/plugins", "/runtime/mcp/servers", "/credentials"],
    ...crew.flatMap(({ id }) =>
      ["memory", "skills", "routines", "browser/profiles"].map((list) => `/agents/${id}/${list}`),
    ),
  ];
  // These answers are compared whole after the restart, so an id, an order or a time that isn't
  // stored would show up as a difference.
  const before = await Promise.all(paths.map(read));
  const waiting = (await hq.needsYou())?.map(({ id }) => id) ?? [];
  expect(waiting.length).toBeGreaterThan(3);

  // `close` leaves the data directory in place for the next HQ, where `remove` would end the
  // test's evidence.
  hq.close();
  hq = await startTestHq({}, hq.dataDir);
  expect(await Promise.all(paths.map(read))).toEqual(before);
  // Only the ids are compared, and more needs may have turned up since; none of the earlier ones
  // may be missing.
  expect((await hq.needsYou())?.map(({ id }) => id)).toEqual(expect.arrayContaining(waiting));

  for (const { id } of crew) await hq.client.removeAgent(id);
  // Every routine and wake-up that was left behind would be due now.
  hq.setTrial({ clockAheadMs: 8 * 24 * 3_600_000 });
  // This short wake-up shows that planned work does run under the new clock. Without it, silence
  // from the removed agents' routines would prove nothing.
  await play(await hq.newConversation(), "/wake 0.001");
  const [robin] = await hq.client.listAgents();
  await expect
    .poll(() => read(`/agents/${robin?.id}/routines`))
    .toMatchObject({ items: [{ state: "ended" }] });
  // An account is the user's, whoever noticed that it has expired.
  expect(await hq.needsYou()).toMatchObject([{ kind: "account_needs_reauth", agentId: "" }]);
  // A routine left behind would run for an agent that is gone, and may fail where no answer shows
  // it, so the console is watched too.
  expect(errors).not.toHaveBeenCalled();
});

test("a removed agent's reply ends, and what was queued behind it never runs", async () => {
  // The scripted reply waits an hour, so it is sure to be still running when its agent is removed.
  hq.setTrial({ scenarios: { Wait: [{ waitMs: 3_600_000 }] } });
  const conversation = await hq.newConversation();
  const { agentId, id: conversationId } = conversation;
  const chat = await hq.follow(conversation);
  chat.send(messageTo(conversation, "Wait"));
  const ids = { id: randomUUID(), inputId: randomUUID(), agentId, conversationId };
  chat.send({
    type: "enqueue_input",
    ...ids,
    channelId: "kelmora",
    text: "/wake 1",
    behavior: "followUp",
  });
  // The agent may go only after the input is accepted, or there would be nothing queued behind the
  // reply.
  await chat.frame("input_accepted");

  await hq.client.removeAgent(agentId);
  expect((await chat.frame("done")).outcome).toBe("cancelled");
  // Resuming needs the revision that the pause announced. With the right one, the rejection must
  // come from the removed agent and not from a stale queue.
  const { queueRevision: expectedQueueRevision } = await chat.frame("queue_paused");
  chat.send({ type: "resume_follow_ups", id: randomUUID(), conversationId, expectedQueueRevision });
  expect((await chat.frame("command_rejected")).error).toMatch(/was removed/);
});

test("a wake-up keeps its chat out of the archive, and nothing leads to a deleted chat", async () => {
  const conversation = await hq.newConversation();
  const { id, agentId } = conversation;
  // The wake-up blocks the archive, and the other three commands each leave one need, which is why
  // three names are expected below.
  await play(conversation, "/wake 3600", "/held-send", "/limit", "/goal-blocked");
  expect(await hq.request("POST", `/conversations/${id}/archive`)).toMatchObject({
    status: 409,
    body: { details: { reason: "wake_up" } },
  });
  // Needs take the agent's name when they are read, so those raised before the renaming must show
  // the new one.
  await hq.client.updateAgent(agentId, { name: "Ada" });
  expect((await hq.needsYou())?.map(({ agentName }) => agentName)).toEqual(["Ada", "Ada", "Ada"]);

  expect(await deleteConversation(id)).toBe(200);
  const left = (await hq.needsYou())?.map(({ kind, conversationId }) => [kind, conversationId]);
  // The held send and the blocked goal go with the chat. The limit stays, but no longer points to
  // a conversation.
  expect(left).toEqual([["limit", undefined]]);
  expect(await read(`/agents/${agentId}/routines`)).toEqual({ items: [] });
  expect(await read("/accounts")).toMatchObject({ actions: [] });
});

test("odd names and bodies are refused or kept, and never break the HQ", async () => {
  const errors = vi.spyOn(console, "error");
  const { id: chat, agentId } = await hq.newConversation();
  const agent = `/agents/${agentId}`;
  const lists = { globalDenyList: [], routing: [] };
  const routine = { title: "T", instructions: "I", destination: "main_chat", notify: "always" };
  // Each body is sound as it stands, so that a spoilt copy differs from it in a single field and a
  // failure can be laid to that field.
  const sound: readonly [string, string, object][] = [
    ["POST", "/agents", { name: "Ada", model: "a/b", tools: [], workspace: "" }],
    ["PUT", agent, { name: "Eda", model: "a/b", tools: [], mcpServers: [], messaging: {} }],
    ["PATCH", `${agent}/autonomy`, { dailyLimitUsd: 1, dailyLimitTokens: 1 }],
    ["POST", `${agent}/routines`, { ...routine, schedule: { kind: "interval", everyMinutes: 15 } }],
    ["POST", `${agent}/skills`, { name: "a", description: "b", content: "c" }],
    ["POST", `${agent}/skills/install`, { source: "git:a/b", name: "b" }],
    ["PATCH", `${agent}/skills/config`, { paths: [] }],
    ["PUT", `${agent}/memory/a`, { description: "a", type: "user", content: "b" }],
    ["PATCH", `${agent}/memory/config`, { enabled: true, sweep: "on" }],
    [
      "POST",
      `/conversations/${chat}/goal/commands`,
      { requestId: "a", operation: { type: "create", objective: "b" } },
    ],
    [
      "POST",
      "/accounts/commands",
      {
        requestId: "a",
        operation: { type: "connect", serviceId: "postbox", label: "a", redirect: "loopback" },
      },
    ],
    ["POST", "/channels", { name: "a", adapter: "telegram", ...lists }],
    ["POST", "/runtime/mcp/servers", { name: "a", transport: { type: "stdio", command: "a" } }],
    ["POST", "/plugins/install", { source: "git:a/b", name: "b" }],
    ["POST", "/credentials", { key: "a", value: "b" }],
  ];
  // `JSON.parse` makes `__proto__` an ordinary own property, whereas an object literal would set
  // the prototype and send nothing of the sort.
  const odd = [
    "..",
    "../../x",
    "__proto__",
    "\0",
    7,
    null,
    [7],
    JSON.parse('{"__proto__":{"a":1}}'),
  ];
  for (const [method, path, body] of sound) {
    // Every top-level field is replaced by every odd value in turn: four fields and eight values
    // make 32 requests for the first entry.
    const spoilt = Object.keys(body).flatMap((key) => odd.map((one) => ({ ...body, [key]: one })));
    const answers = await Promise.all(spoilt.map((one) => hq.request(method, path, one)));
    // Refusing and accepting are both fine here; what counts is that no answer is a 500 or above.
    // The path is the message that tells which entry failed.
    expect(
      answers.filter(({ status }) => status >= 500),
      path,
    ).toEqual([]);
  }
  // `%zz` is no valid percent escape, so decoding it throws. Both paths must still get a client
  // error.
  expect((await hq.request("GET", "/plugins/%zz/x")).status).toBe(404);
  expect((await hq.request("GET", "/channels/%zz")).status).toBe(400);
  // Brackets nested 100,000 deep can overflow the stack of a recursive parser. The request has no
  // bearer token, so the answer must be 401 whatever the body holds.
  const body = `${"[".repeat(100_000)}${"]".repeat(100_000)}`;
  expect((await fetch(`${hq.baseUrl}/agents`, { method: "POST", body })).status).toBe(401);

  const agents = await hq.client.listAgents();
  // Some spoilt bodies did create agents, and none of the odd values for `tools` may have stuck to
  // them.
  expect(agents.map(({ config }) => config?.tools)).toEqual(agents.map(() => []));
  const ids = agents.map(({ id }) => id);
  // Each directory under "workspaces" must be named after an agent's id, so an odd name or
  // workspace can't have made one. An agent without a directory is allowed.
  expect(ids).toEqual(expect.arrayContaining(readdirSync(join(hq.dataDir, "workspaces"))));
  expect(errors).not.toHaveBeenCalled();
});

test("the request log holds no secret", async () => {
  const secret = "hunter2";
  const transport = { type: "stdio", command: "a" };
  await hq.request("POST", "/credentials", { key: "a", value: secret });
  await hq.request("POST", "/runtime/mcp/servers", { name: "a", transport, env: { A: secret } });
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  chat.send({
    type: "browser_view_input",
    id: randomUUID(),
    input: { kind: "text", text: secret },
  });
  // The subscription is sent after the input on the same chat, so waiting for it gives the input
  // time to reach the log.
  await chat.subscribe(conversation);

  const log = readFileSync(join(hq.dataDir, "requests.jsonl"), "utf8");
  // An empty log would pass the checks below, so this first makes sure that the input was logged
  // at all.
  expect(log).toContain("browser_view_input");
  for (const one of [secret, ...Object.values(BEARERS)]) expect(log).not.toContain(one);
});

test("a connector that two trusted plugins bring is listed once, as long as one is left", async () => {
  for (const name of ["first", "second"]) {
    await hq.request("POST", "/plugins/install", { source: "git:crew/notes", name });
    // Trust is given in a separate step after the install, and the connector is expected once both
    // plugins have it.
    await hq.request("PUT", `/plugins/${name}`, { trusted: true });
  }
  // `toMatchObject` also compares the length of an array, so a second "notes" would fail here.
  expect(await read("/runtime/mcp/servers")).toMatchObject([{ name: "notes", plugin: "first" }]);
  await hq.request("DELETE", "/plugins/first");
  expect(await read("/runtime/mcp/servers")).toMatchObject([{ name: "notes", plugin: "second" }]);
});

test("automatic routing says that it lacks its key until there is one", async () => {
  const config = { mode: "auto" };
  expect(await read("/message-routing/config")).toEqual({ config, reason: "no_openrouter_key" });
  await hq.request("PUT", "/credentials/provider/openrouter/default", { value: "a" });
  // `toEqual` fails if `reason` still has a value, so this also shows that the complaint is gone.
  expect(await read("/message-routing/config")).toEqual({ config });
});
