import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fromHq } from "../main/hq-connection/management/hq-fetch.ts";
import { summary } from "../main/hq-connection/testing/conversation-fixtures.ts";
import { agent } from "./agents.ts";
import { heldAction } from "./connected-accounts.ts";
import { bootstrap, conversation, conversationPage } from "./conversations.ts";
import { channel, connector, plugin } from "./integrations.ts";
import { modelCatalog } from "./models.ts";
import { list, type Reader } from "./reader.ts";
import { routines } from "./work.ts";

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
