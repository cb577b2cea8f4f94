import { describe, expect, it } from "vitest";
import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import {
  clusterAdjacent,
  groupSubagentEvents,
  mergeSubagentEventLists,
  workersOf,
} from "./subagent-groups.ts";
import { formatClusterSummary, subagentReportSummary } from "./subagent-words.ts";

const started = (subagentId: string, more = {}) => ({
  type: "subagent_started",
  subagentId,
  ...more,
});
const progress = (subagentId: string, more = {}) => ({
  type: "subagent_progress",
  subagentId,
  ...more,
});
const finished = (subagentId: string, more = {}) => ({
  type: "subagent_finished",
  subagentId,
  ...more,
});
const words = { type: "text_delta", text: "…" };
const only = (events: MobileAgentEvent[], isStreaming = true) =>
  groupSubagentEvents(events, isStreaming)[0];

describe("one sub-agent's events", () => {
  it("fold into what is known of it last", () => {
    const group = only([
      progress("s", { toolCallCount: 1 }),
      words,
      started("s", { subagentType: "scout", description: "Looks", startedAt: "t0" }),
      progress("s", { status: "waiting_input", question: "Which one?", toolCallCount: 4 }),
    ]);
    expect(group).toMatchObject({
      anchorIndex: 2,
      orphan: false,
      type: "scout",
      status: "waiting",
      question: "Which one?",
      detail: "Which one?",
      toolCallCount: 4,
    });
  });

  it.each([
    [[started("s")], true, "running"],
    [[started("s")], false, "cancelled"],
    [[started("s", { background: true })], false, "running"],
    [[started("s"), finished("s", { status: "max_turns" })], true, "max_turns"],
    [[started("s"), finished("s", { status: "whatever" })], true, "done"],
  ])("%#: tell its status", (events, isStreaming, status) => {
    expect(only(events, isStreaming)?.status).toBe(status);
  });

  it("drop a question that nobody waits for any more", () => {
    const asked = [started("s"), progress("s", { status: "waiting_input", question: "?" })];
    expect(only([...asked, finished("s")])).toMatchObject({ question: undefined });
    expect(only([...asked, progress("s")])).toMatchObject({ question: undefined });
  });
});

it("clusters sub-agents that were started back to back", () => {
  const call = { type: "tool_use_start", name: "agent" };
  const events = [started("a"), call, started("b"), words, started("c"), progress("orphan")];
  const clusters = clusterAdjacent(groupSubagentEvents(events, true), events);
  expect(clusters.map((cluster) => cluster.map(({ subagentId }) => subagentId))).toEqual([
    ["a", "b"],
    ["c"],
    ["orphan"],
  ]);
});

describe("a conversation's event lists", () => {
  it("give a sub-agent's later events to the message that started it", () => {
    const own = [words, started("s")];
    const later = [finished("s"), words];
    const untouched = [words];
    const merged = mergeSubagentEventLists([untouched, own, null, later]);
    expect(merged).toEqual([untouched, [words, started("s"), finished("s")], null, [words]]);
    expect(merged[0]).toBe(untouched);
  });

  it("stay the same where nothing moves", () => {
    const lists = [[started("s"), finished("s")], null, [progress("unknown")]];
    expect(mergeSubagentEventLists(lists)).toBe(lists);
  });
});

it("keeps the strip while one of the sub-agents is live", () => {
  const events = [started("a"), started("b"), finished("b"), progress("orphan")];
  expect(workersOf(events, true)).toMatchObject([{ status: "running" }, { status: "done" }]);
  expect(workersOf([...events, finished("a")], true)).toBeNull();
});

it("words counts and reports", () => {
  const statuses = ["running", "max_turns", "running"] as const;
  expect(formatClusterSummary(statuses.map((status) => ({ status })))).toBe(
    "3 agents · 2 running · 1 max turns",
  );
  expect(subagentReportSummary("\n - \n**The  answer:** `42`\nmore")).toBe("The answer: 42");
  expect(subagentReportSummary(`${"x".repeat(118)} ${"y".repeat(11)}`)).toBe(`${"x".repeat(118)}…`);
  expect(subagentReportSummary("\n* \n")).toBe("");
});
