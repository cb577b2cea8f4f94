/*
 * Checks how the events of a reply fold into blocks, first as a table of event lists with the
 * outline each should give, then for live replies. Later tests read a reply prefix by prefix and
 * compare it with a fresh read, since the reader keeps state between calls. They also hold it to
 * stable keys and to handing back the same objects for blocks that haven't changed, on which
 * memoized drawing relies.
 */
import { expect, test } from "vitest";
import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { createBlockReader } from "./reply-blocks.ts";
import { extractTextFromEvents } from "./reply-text.ts";

const text = (words: string) => ({ type: "text_delta", text: words });
const start = (id: string, name = "bash") => ({ type: "tool_use_start", id, name, input: {} });
/**
 * The extra fields are spread last, so a test can override the content or the name or mark the
 * result as an error.
 */
const result = (id: string, more = {}) => ({
  type: "tool_result",
  id,
  name: "bash",
  content: "ok",
  ...more,
});
const error = { type: "error", error: "overloaded" };
const retry = { type: "agent_retry", attempt: 1, reason: "overloaded" };
const option = { label: "Yes" };
/**
 * Its id is "q", so `result("q")` is its result. The count decides the outcome: four questions
 * still make a card, five are an ordinary call.
 */
const ask = (count: number) => ({
  ...start("q", "ask_user_question"),
  input: { questions: Array(count).fill({ question: "Well?", options: [option, option] }) },
});

/**
 * Makes a new reader for each call, so nothing is carried over. This is the full read against
 * which the growing one is measured.
 */
const replyBlocks = (events: readonly MobileAgentEvent[], isLive: boolean) =>
  createBlockReader()(events, isLive);

/** Each block as "kind text" or "kind result". */
const outline = (events: readonly MobileAgentEvent[], isLive = false) =>
  replyBlocks(events, isLive).map((block) => {
    // A call that was given up has an empty result and is outlined as "tool running".
    if (block.kind === "tool") return `tool ${block.call.result || "running"}`;
    return "text" in block ? `${block.kind} ${block.text}` : block.kind;
  });

// Each row holds a title, the events and the expected outline. In the retry rows, an error
// followed by words is still dropped, because the fold looks one block past trailing prose; after
// a tool call the last block is the tool, so the error stays.
test.each<[string, MobileAgentEvent[], string[]]>([
  [
    "words join across events that show nothing",
    [
      text("a"),
      { type: "response" },
      { type: "worker_done" },
      { type: "tool_use_delta" },
      text("b"),
    ],
    ["text ab"],
  ],
  [
    "thinking stands apart from words",
    [text("a"), { type: "thinking_delta", text: "b" }, text("c")],
    ["text a", "thinking b", "text c"],
  ],
  [
    "a result without its call is shown where it stands",
    [text("a"), result("x")],
    ["text a", "tool ok"],
  ],
  [
    "a second result for a call is shown where it stands",
    [start("x"), result("x"), text("a"), result("x", { content: "again" })],
    ["tool ok", "text a", "tool again"],
  ],
  [
    "of two calls with one id the later gets the result",
    [start("x"), start("x"), result("x")],
    ["tool running", "tool ok"],
  ],
  ["a call without a result becomes a step", [start("x"), text("a")], ["step", "text a"]],
  [
    "a retry takes the place of the error before it",
    [error, retry],
    ["retry Retried (attempt 1) — overloaded"],
  ],
  [
    "also after words",
    [error, text("a"), retry],
    ["text a", "retry Retried (attempt 1) — overloaded"],
  ],
  [
    "but not after a tool call",
    [error, start("x"), result("x"), retry],
    ["error overloaded", "tool ok", "retry Retried (attempt 1) — overloaded"],
  ],
  [
    "words before and after a result stand apart",
    [start("x"), text("Wait."), result("x"), text("It passed.")],
    ["tool ok", "text Wait.", "text It passed."],
  ],
  [
    "an empty line doesn't part two calls",
    [start("x"), result("x"), text("\n"), text("\n"), start("y"), result("y")],
    ["tool ok", "tool ok"],
  ],
  ["blank errors are left out", [{ type: "error", error: " " }], []],
  ["questions become a card, which outlives their result", [ask(4), result("q")], ["questions"]],
  [
    "a failed question shows why",
    [ask(1), result("q", { isError: true, content: "no" })],
    ["tool no"],
  ],
  ["too many questions are an ordinary call", [ask(5), result("q")], ["tool ok"]],
  [
    "what a newer version did is admitted",
    [{ type: "hologram" }, { type: "mcp_server_error" }],
    ["unknown", "unknown"],
  ],
])("%s", (_, events, blocks) => {
  // The outline is read as an ended reply, so retries say "Retried" and calls without a result are
  // steps.
  expect(outline(events)).toEqual(blocks);
});

// The second column is the content of the closing response. When it is the written pieces run
// together, or their end, the paragraphs are restored; other words are copied as they are.
test.each([
  ["all that was written", undefined, "One.\n\nTwo.\n\nThree."],
  ["it run together", "One.Two.Three.", "One.\n\nTwo.\n\nThree."],
  ["its end", "Two.Three.", "Two.\n\nThree."],
  ["another word", "In short: all well.", "In short: all well."],
])("what is copied of a reply keeps its paragraphs apart: %s", (_, content, copied) => {
  // The call's start and its result each part the words, which leaves three pieces.
  const words = [text("One."), start("x"), text("Two."), result("x"), text("Three.")];
  expect(extractTextFromEvents([...words, { type: "response", content }])).toBe(copied);
});

test("a retry at the end of a live reply is still going on", () => {
  // Only the last event of a live reply is worded as still going on, hence "Retrying" where the
  // table has "Retried".
  expect(outline([retry], true)).toEqual(["retry Retrying (attempt 1) — overloaded"]);
});

test("a question can be answered until the agent writes on or its reply is over", () => {
  const question = { type: "question", id: "a", question: "Which?" };
  // Gives the open state of each question in order and drops all other blocks.
  const canAnswer = (events: MobileAgentEvent[], isLive: boolean) =>
    replyBlocks(events, isLive).flatMap((block) => (block.kind === "question" ? block.isOpen : []));
  const other = { ...question, id: "b" };
  // A tool call and its result leave the question open; only words or thoughts close it.
  expect(canAnswer([text("a"), question, start("x"), result("x")], true)).toEqual([true]);
  // The words close the first question, while the second comes after them and is open.
  expect(canAnswer([question, text("a"), other], true)).toEqual([false, true]);
  expect(canAnswer([question], false)).toEqual([false]);
});

test("blocks keep their keys while the reply grows, and a step's result takes its place", () => {
  const events = [text("a"), start("x"), error, retry, text("b"), ask(1), result("x"), text("c")];
  const keys = new Map<string, string>();
  for (let length = 1; length <= events.length; length += 1) {
    for (const block of replyBlocks(events.slice(0, length), true)) {
      // A step and the tool it becomes count as one kind, since the result takes the step's place
      // under its key.
      const what = block.kind === "step" ? "tool" : block.kind;
      // A key seen for the first time passes; after that it must stand for the same kind in every
      // longer prefix.
      expect(keys.get(block.key) ?? what).toBe(what);
      keys.set(block.key, what);
    }
  }
  // A map keeps the order of insertion, so this lists keys as they first appeared. The error is
  // among them although the retry removes its block, and "c" has a text key of its own because the
  // result of "x" ended the words before it.
  expect([...keys.values()]).toEqual([
    "text",
    "tool",
    "error",
    "retry",
    "text",
    "questions",
    "text",
  ]);
});

/** All that can change a block that has been shown. */
const EVENTFUL = [
  text("a"),
  start("x"),
  text("b"),
  start("y", "send_message"),
  result("y", { name: "send_message", content: '{"status":"queued"}' }),
  start("z", "send_message"),
  result("z", { name: "send_message", content: '{"status":"queued"}' }),
  { type: "subagent_started", subagentId: "s" },
  start("x"),
  text("c"),
  { type: "response" },
  result("x"),
  error,
  text("d"),
  retry,
  { type: "subagent_finished", subagentId: "s", status: "done" },
  { type: "question", id: "a" },
  ask(1),
  text("e"),
  result("q", { isError: true }),
];

test("a reply that is read while it grows shows what it would show if read at once", () => {
  // One reader for all prefixes, so it goes on from what it knows, except where a new event tells
  // of a sub-agent and it has to start over.
  const read = createBlockReader();
  for (let length = 1; length <= EVENTFUL.length; length += 1) {
    const events = EVENTFUL.slice(0, length);
    expect(read(events, true)).toEqual(replyBlocks(events, true));
  }
  const progress = { type: "subagent_progress", subagentId: "s", detail: "Reading" };
  // Index 7 is the sub-agent's start. `with` returns a copy of the same length, so the reader has
  // to notice that a past event was exchanged instead of finding nothing new.
  const replaced = EVENTFUL.with(7, progress);
  expect(read(replaced, true)).toEqual(replyBlocks(replaced, true));
  // The same events again, but the reply is over: a fold made for a live reply must not be used
  // further.
  expect(read(replaced, false)).toEqual(replyBlocks(replaced, false));
});

test("a word leaves the blocks before it the same objects, and so does the end of the reply", () => {
  const read = createBlockReader();
  const words = [...EVENTFUL, text("f")];
  // The last block is cut off, since "f" grows to "fg" there and is rightly a new object.
  const first = read(words, true).slice(0, -1);
  const second = read([...words, text("g")], true).slice(0, -1);
  // Compares by identity, not by content; an equal copy would fail.
  expect(second.every((block, index) => block === first[index])).toBe(true);
  // Ending the reply reads all events anew, yet only the sub-agents' block may differ, because its
  // streaming flag goes from true to false.
  const ended = read([...words, text("g")], false).slice(0, -1);
  expect(ended.filter((block) => !first.includes(block)).map(({ kind }) => kind)).toEqual([
    "subagents",
  ]);
});
