import { expect, test } from "vitest";
import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import type { GoalSummary } from "../../../shared/conversations.ts";
import type { NeedsYouItem } from "../../../shared/work.ts";
import { projectionFromBootstrap } from "../../chat-state/projection/bootstrap.ts";
import { applyFrames } from "../../chat-state/projection/frames.ts";
import { accepted, bootstrap, event, summary, word } from "../../chat-state/testing/fixtures.ts";
import { OFFICE_ART_BOX } from "../../pets/art/art-box.ts";
import { computeLayout } from "../room/layout.ts";
import { pickBubbles, placeBadge, placeBubble } from "../scene/bubbles.ts";
import { deriveOffice, shareCharacters } from "./derive.ts";
import { deriveLiveDetail } from "./live-detail.ts";
import type { LiveDetail, OfficeAgent, OfficeInput, RunOutcome } from "./model.ts";
import { truncateLine } from "./text.ts";
import { glyphText } from "./wording.ts";

const agent = (id: string, status: OfficeAgent["status"] = "active"): OfficeAgent => ({
  id,
  name: id,
  status,
  registeredAt: "2026-01-01",
});
const chat: typeof summary = (changes) => summary({ lastSeq: 1, ...changes });
const running = { conversations: [chat({ status: "running", activeTurnId: "r1" })] };
const withGoal = (status: GoalSummary["status"]) => ({
  conversations: [chat({ goal: { status, checksVerified: 1, checksTotal: 3 } as GoalSummary })],
});
const needs = (kind: NeedsYouItem["kind"], agentId = "a1") => ({
  needsYou: {
    items: [{ id: "n", kind, agentId, agentName: "", title: "Which one?", createdAt: "", ref: {} }],
    isRead: true,
  },
});
const ended = (outcome: RunOutcome["outcome"]) => ({
  outcomes: { c1: { conversationId: "c1", runId: "r1", outcome, updatedAt: "" } },
});

const office = (changes: Partial<OfficeInput>) =>
  deriveOffice({
    agents: [agent("a1")],
    conversations: [chat()],
    conversationsComplete: true,
    conversationAuthority: "gateway",
    gatewayOnline: true,
    gatewayStatus: "healthy",
    needsYou: { items: [], isRead: true },
    work: {},
    outcomes: {},
    live: {},
    ...changes,
  });

test.each<[said: string, line: string | undefined, input: Partial<OfficeInput>]>([
  ["HQ offline", undefined, { ...running, gatewayOnline: false }],
  ["HQ offline", undefined, { ...needs("question"), gatewayStatus: "unhealthy" }],
  ["Disabled", undefined, { ...needs("question"), agents: [agent("a1", "disabled")] }],
  ["Working", undefined, { ...running, agents: [agent("a1", "disabled")] }],
  ["Waiting on a sub-agent", undefined, { conversations: [chat({ backgroundAgents: 1 })] }],
  ["Needs you: question, also working", "Which one?", { ...running, ...needs("question") }],
  ["Needs you: confirm action", undefined, needs("confirm_action")],
  ["Asking you, also working", undefined, { ...running, live: { c1: { phase: "asking" } } }],
  [
    "Running ls",
    "docs",
    { ...running, live: { c1: { phase: "tool", toolName: "ls", subject: "docs" } } },
  ],
  ["Working", undefined, { ...running, ...ended("failed"), gatewayStatus: "starting" }],
  [
    "Interrupted",
    undefined,
    {
      ...ended("failed"),
      conversations: [
        chat({ status: "interrupted" }),
        chat({ id: "c2", status: "archived", updatedAt: "2027" }),
      ],
    },
  ],
  ["Goal blocked", undefined, { ...ended("failed"), ...withGoal("blocked") }],
  ["Failed", undefined, { ...ended("failed"), ...withGoal("limit_reached") }],
  ["Limit reached", undefined, { ...ended("completed"), ...withGoal("limit_reached") }],
  ["Working", "Working on goal · 1 of 3", { ...ended("completed"), ...withGoal("active") }],
  ["Failed", undefined, { ...ended("failed"), ...withGoal("active") }],
  [
    "Working",
    "Working on goal · 1 of 3",
    {
      ...ended("failed"),
      conversations: [
        ...withGoal("active").conversations.map((one) => ({ ...one, id: "c2", updatedAt: "2027" })),
        chat(),
      ],
    },
  ],
  ["Finished", undefined, ended("completed")],
  ["Idle", undefined, { ...ended("failed"), conversations: [chat({ status: "archived" })] }],
  ["Unknown", undefined, { conversations: [], conversationsComplete: false }],
  ["Unknown", undefined, { needsYou: { items: [], isRead: false } }],
  ["Idle", undefined, { conversations: [] }],
])("the first rule that fits gives %s", (said, line, input) => {
  const told = office(input).characters.map((one) => [glyphText(one), one.bubble?.line]);
  expect(told).toEqual([[said, line]]);
});

test("a finished character leads to the chat that finished, not to a newer one", () => {
  const conversations = [chat(), chat({ id: "c2", updatedAt: "2027" })];
  const { characters } = office({ conversations, ...ended("completed") });
  expect(characters[0]?.state).toMatchObject({ kind: "done", conversationId: "c1" });
});

test("an idle character leads to the latest chat that isn't archived", () => {
  const archived = chat({ id: "c2", status: "archived", updatedAt: "2027" });
  const chatOf = (conversations: OfficeInput["conversations"]) =>
    office({ conversations }).characters[0]?.state.conversationId;
  expect([chatOf([archived, chat()]), chatOf([archived])]).toEqual(["c1", null]);
});

test.each([
  ["question", undefined],
  ["limit", "n"],
  ["routine", "n"],
] as const)("a need of kind %s leads to where it can be dealt with", (kind, inboxItemId) => {
  const { items, isRead } = needs(kind).needsYou;
  const inChat = { items: items.map((item) => ({ ...item, conversationId: "c1" })), isRead };
  const { characters } = office({ needsYou: inChat });
  expect(characters[0]?.state.inboxItemId).toBe(inboxItemId);
  expect(office(needs(kind)).characters[0]?.state.inboxItemId).toBe("n");
});

const start = (id: string, name: string, input = {}) => ({
  type: "tool_use_start",
  id,
  name,
  input,
});
const result = (id: string) => ({ type: "tool_result", id });
const thought = { type: "thinking_delta", text: "Hm" };

test.each<[events: MobileAgentEvent[], detail: LiveDetail | undefined]>([
  [[], undefined],
  [[thought], { phase: "thinking" }],
  [[start("1", "ls"), start("2", "grep"), result("2")], { phase: "tool", toolName: "ls" }],
  [
    [start("1", "read_file", { path: "a/notes.md", offset: 2 })],
    { phase: "tool", toolName: "read_file", subject: "a/notes.md" },
  ],
  [[word("So."), start("1", "ask_user_question")], { phase: "asking" }],
  [[word("So."), { type: "question", id: "q" }], { phase: "asking" }],
  [[{ type: "subagent_started", subagentId: "s" }, word("So.")], { phase: "child" }],
  [[word("Before"), start("1", "ls"), result("1")], undefined],
  [[thought, word("One. Two"), word("\n more! ")], { phase: "speaking", text: "Two more!" }],
  [
    [word("## Sum\nIt is *"), word("*12** in `a.md`")],
    { phase: "speaking", text: "Sum It is 12 in a.md" },
  ],
  [Array(500).fill(word("again ")), { phase: "speaking", text: `…${"again ".repeat(9).trim()}` }],
  [
    [word(`${"报告".repeat(40)} README`)],
    { phase: "speaking", text: `…${"报告".repeat(26)} README` },
  ],
])("what a running turn does, case %#", (events, detail) => {
  const frames = [accepted("r1", 1), ...events.map((one, at) => event("r1", at + 2, one))];
  const { state } = applyFrames(projectionFromBootstrap(bootstrap()), frames);
  expect(deriveLiveDetail(state)).toEqual(detail);
});

test.each([
  ["one  two\nthree", 10, "one two…"],
  ["onetwothree", 10, "onetwothr…"],
  [`Robin ${"报告".repeat(30)}`, 60, `Robin ${"报告".repeat(26)}报…`],
  ["onetwoth🙂ree", 10, "onetwoth…"],
])("a long line is cut at a word where it has one: “%s”", (line, max, start) => {
  expect(truncateLine(line, max)).toBe(start);
});

test("bubbles go to needs first, then to the latest work, and never overlap or leave the room", () => {
  const ids = ["a1", "a2", "a3", "a4"];
  const input = {
    agents: ids.map((id) => agent(id)),
    conversations: ids.map((id) => chat({ id, agentId: id, status: "running", updatedAt: id })),
    live: {
      ...Object.fromEntries(ids.map((id) => [id, { phase: "speaking", text: "Hi" } as const])),
      // Its call has nothing to name but the tool.
      a4: { phase: "tool", toolName: "list_agents" } as const,
    },
    ...needs("question", "a2"),
  };
  const model = office(input);
  expect(model.bubbleQueue).toEqual(["a2", "a4", "a3", "a1"]);

  const layout = computeLayout({ w: 928, h: 588 }, 4);
  expect(pickBubbles(model, layout)).toEqual(new Set(["a2", "a4"]));
  expect(pickBubbles(model, { ...layout, bubbleCap: 1 })).toEqual(new Set(["a2"]));
  const bubble = { tone: "thought", label: "", line: "Hm", mono: false } as const;
  expect(placeBubble(bubble, { x: 70, y: 146 }, 102, layout, true)).toMatchObject({
    left: 8 - 70,
    top: 2 - 146,
  });
});

test.each([
  [476, 410, 20],
  [932, 585, 20],
  [932, 585, 50],
  [1570, 860, 12],
])("in %d x %d, a bubble of %d agents hides no name and no neighbour's badge", (w, h, n) => {
  const layout = computeLayout({ w, h }, n);
  const { desks, cell, px } = layout;
  const bubble = { tone: "speech", label: "Replying", line: "Hm", mono: false } as const;
  const { side, left } = placeBadge(0, layout);
  for (const { anchor, row } of desks) {
    const place = placeBubble(bubble, anchor, 41 * px, layout, false);
    const start = anchor.x + place.left;
    const hidden = desks.filter((other) => {
      const badge = other.anchor.x + left;
      const isNeighbour = other.row === row && other.anchor !== anchor;
      return isNeighbour && badge + side > start && badge < start + place.width;
    });
    expect(hidden).toEqual([]);
    const above = desks.find((desk) => desk.row === row - 1);
    if (above) {
      const namesEnd = above.anchor.y - OFFICE_ART_BOX.figure * px + cell.h;
      expect(anchor.y + place.top).toBeGreaterThanOrEqual(namesEnd);
    }
  }
});

test("what hasn't changed stays the same object", () => {
  const agents = [agent("a1"), agent("a2")];
  const before = office({ agents });
  expect(shareCharacters(before, office({ agents }))).toBe(before);
  const { characters } = shareCharacters(before, office({ agents, ...running }));
  expect(characters.map((one, at) => one === before.characters[at])).toEqual([false, true]);
});
