import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fromHq } from "../main/hq-connection/management/hq-fetch.ts";
import { summary } from "../main/hq-connection/testing/conversation-fixtures.ts";
import * as phones from "./account.ts";
import * as agents from "./agents.ts";
import * as accounts from "./connected-accounts.ts";
import * as conversations from "./conversations.ts";
import * as hq from "./hq.ts";
import * as integrations from "./integrations.ts";
import * as models from "./models.ts";
import { list, type Reader } from "./reader.ts";
import * as work from "./work.ts";

const { heldAction } = accounts;
const { agent } = agents;
const { bootstrap, conversation, conversationPage } = conversations;
const { channel, connector, plugin } = integrations;
const { modelCatalog } = models;
const { routines } = work;

const ada = { id: "a1", name: "Ada", status: "active", registeredAt: "", effortLevels: [] };
const bot = { name: "bot", adapter: "telegram", registeredAt: "", globalDenyList: [], routing: [] };
const open = {
  conversation: summary(),
  messages: [],
  pendingInputs: [],
  nextCursor: null,
  throughSeq: 3,
  queuePaused: false,
  queueRevision: 0,
};
const said = (content: unknown) => ({ id: "m1", ordinal: 1, role: "user", content });

let log: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  log = vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => log.mockRestore());

test("an odd item is left out of its list, and the log names only its place, once", () => {
  const answer = [ada, null, { id: "a2", name: { secret: "word" } }];
  for (let poll = 0; poll < 3; poll += 1) {
    expect(fromHq(answer, "someAgents", list(agent))).toEqual([ada]);
  }
  const lines = log.mock.calls.flat();
  expect(lines).toEqual([
    "[read] unexpected value: HQ someAgents",
    "[read] unexpected value: HQ someAgents.name",
  ]);
});

test("a model that two providers' lists name is offered once", () => {
  const model = (value: string) => ({ value, label: value, provider: "openrouter" });
  const models = [model("a"), model("b"), model("a")];
  expect(fromHq({ models }, "models", modelCatalog).models).toEqual(models.slice(0, 2));
});

test.each<[string, unknown, Reader<unknown>]>([
  ["a record for a list", {}, list(agent)],
  ["a list in which nothing can be read", [null, 7], list(agent)],
  ["an agent without a name", { ...ada, name: undefined }, agent],
  ["a page without its list", { nextCursor: null }, conversationPage],
  ["a chat that would pass for an untouched one", { ...summary(), lastSeq: null }, conversation],
  ["a conversation that can't be followed", { ...open, throughSeq: "3" }, bootstrap],
  ["a rule that saving would drop", { ...bot, routing: [{ agentId: "a1" }] }, channel],
  ["a blocked sender that saving would let in", { ...bot, globalDenyList: [7, "+1"] }, channel],
])("%s fails with one sentence", (_case, answer, reader) => {
  expect(() => fromHq(answer, "odd", reader)).toThrow(
    /^HQ sent an answer that this version of orvanta can't read\. Update orvanta, then try again\.$/,
  );
});

test("what the user may agree to is read with a name for what can't be seen", () => {
  const hidden = "a\u202eb";
  const fields = [{ label: hidden, value: hidden }];
  const transport = { type: "stdio", command: hidden, args: [hidden] };
  const code = { name: "p", displayName: hidden, enabled: true, trusted: false };
  const read = [
    fromHq({ actionId: "a", digest: "d", fields }, "action", heldAction).fields,
    fromHq({ name: "c", status: "connected", transport }, "connector", connector).transport,
    fromHq({ ...code, activated: [], noop: [] }, "plugin", plugin).displayName,
  ];
  expect(JSON.stringify(read)).not.toContain("\u202e");
  expect(JSON.stringify(read).match(/a\[hidden character\]b/g)).toHaveLength(5);
});

test("an older and a newer HQ keep working", () => {
  const newer = { ...ada, status: "resting", effortLevels: ["extreme"], mood: { calm: true } };
  expect(fromHq(newer, "agent", agent)).toBe(newer);
  expect(fromHq({ id: "a1", name: "Ada", config: null }, "agent", agent)).toMatchObject({
    effortLevels: [],
    config: undefined,
  });
  const schedule = { kind: "full moon" };
  const routine = { id: "r", title: "t", instructions: "i", schedule, state: "active" };
  expect(fromHq({ items: [routine] }, "routines", routines).items).toMatchObject([
    { ...routine, destination: "main_chat", notify: "with_updates" },
  ]);
  expect(log).not.toHaveBeenCalled();

  expect(fromHq({ ...summary(), title: " " }, "row", conversation).title).toBe("Untitled");
  const nudge = {
    ...said({ type: "user", text: "Tea?" }),
    deliveryKind: "nudge",
    routedBy: "rule",
  };
  const [message] = fromHq({ ...open, messages: [nudge] }, "bootstrap", bootstrap).messages;
  expect(message).toMatchObject({ deliveryKind: undefined, routedBy: undefined });
});

test("odd messages, events and pictures leave the rest of a conversation readable", () => {
  const picture = { mediaType: "image/png", data: "AAAA" };
  const messages = [
    null,
    said(null),
    said({ type: "user", images: [null, picture] }),
    said({ type: "assistant", events: [null, { type: "text_delta", text: "Tea?" }] }),
  ];
  const read = (given: unknown[]) =>
    fromHq({ ...open, messages: given }, "bootstrap", bootstrap).messages;
  expect(read(messages).map(({ content }) => content)).toEqual([
    { type: "user", text: "", images: [picture] },
    { type: "assistant", events: [{ type: "text_delta", text: "Tea?" }] },
  ]);
  expect(read([null])).toEqual([]);
});

const row = { id: "c1", agentId: "a1", revision: 1, status: "idle", lastSeq: 0 };
const goal = { id: "g1", conversationId: "c1", status: "active", objective: "Tidy up" };
const held = { id: "h1", accountId: "m1", title: "Send", effect: "send", status: "pending" };
const code = { name: "p", enabled: true, trusted: false, activated: [], noop: [] };
const thread = { id: "t1", state: "open", participants: [] };
const snapshot = { cursor: 1, services: [], accounts: [], attempts: [], actions: [] };
const daily = { dailyLimitUsd: 5, dailyLimitTokens: 0, limitReached: false };

/** By reader, the least that an HQ has to send. */
const LEAST: Readonly<Record<string, unknown>> = {
  accountsSnapshot: { ...snapshot, actions: [{ ...held, expiresAt: "2030-01-01T00:00:00Z" }] },
  heldAction: { actionId: "h1", digest: "d", fields: [] },
  accountCommandResult: { snapshot },
  accountRefusal: { details: { reason: "gone" } },
  agent: { id: "a1", name: "Ada", config: {} },
  skill: { name: "tidy" },
  skillsConfig: {},
  lessonBook: { bullets: [{ id: "l1", text: "Ask first." }] },
  memory: { name: "tea" },
  memoryConfig: { enabled: true, sweep: "auto" },
  conversation: row,
  conversationPage: { items: [row] },
  conversationTitle: {},
  bootstrap: {
    conversation: row,
    messages: [{ id: "m1", role: "user", content: { type: "user" } }],
    pendingInputs: [{ inputId: "i1", kind: "steer", text: "", state: "queued", revision: 0 }],
    throughSeq: 0,
  },
  messagePage: { items: [] },
  subagents: { subagents: [{ id: "s1", status: "running" }] },
  subagentAction: {},
  health: {},
  identity: { publicKey: "k" },
  runtimeStatus: { execution: { activeCanonicalTurns: 0, activeLegacyTurns: 0 } },
  connectionProfile: {},
  messageRouting: { config: { mode: "auto" } },
  speechConfig: { config: {} },
  startedInstall: { install: { state: "idle" } },
  browserStatus: { install: { state: "idle" }, sizes: { downloadMb: 1, diskMb: 2 } },
  browserProfiles: { profiles: [{ name: "main" }] },
  phoneOffer: { offerId: "o1", qrPayload: "q", expiresAt: 1 },
  phoneApprovals: { approvals: [], notices: [] },
  named: [{ name: "bot" }],
  channel: { name: "bot", adapter: "telegram", globalDenyList: [], routing: [] },
  connector: { name: "c", transport: { type: "pigeon" }, status: "connected" },
  plugin: code,
  plugins: { records: [code] },
  pluginInstallAnswer: { installed: code },
  modelCatalog: { models: [] },
  runtimePlugins: { providers: [{ id: "openai", label: "OpenAI" }] },
  keyCheck: { result: "not_checked" },
  modelsDebug: { source: "live" },
  needsYou: { items: [{ id: "n1", kind: "question", agentId: "a1" }] },
  autonomy: { ...daily, usage: { usdEstimate: 0, noCostTokens: 0 } },
  thread,
  threadPage: { items: [thread] },
  threadDetail: { thread, messages: [{ id: "m1", fromAgentId: "a", toAgentId: "b", body: "Hi" }] },
  goals: { items: [{ ...goal, criteria: [{ status: "verified" }] }] },
  goalSnapshot: { cursor: 1, agentId: "a1" },
  goalCommandResult: { snapshot: { cursor: 1, agentId: "a1" } },
  routineRun: { status: "quiet" },
  routine: { id: "r1", title: "", instructions: "", schedule: { kind: "cron" }, state: "active" },
  routines: { items: [] },
};

test.each(
  Object.entries({
    ...accounts,
    ...agents,
    ...conversations,
    ...hq,
    ...integrations,
    ...models,
    ...work,
    ...phones,
  }).filter(([, reader]) => typeof reader === "function"),
)("the least that an HQ has to send is enough: %s", (name, reader) => {
  fromHq(LEAST[name], name, reader as Reader<unknown>);
  expect(log).not.toHaveBeenCalled();
});
