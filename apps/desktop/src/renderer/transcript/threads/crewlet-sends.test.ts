/*
 * Checks how the block reader folds neighbouring "send_message" calls: a run of two or more
 * becomes one block, while a lone one stays a tool block.
 */
import { expect, test } from "vitest";
import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { createBlockReader } from "../reply/reply-blocks.ts";

/**
 * Gives a start and a result; slice(0, 1) keeps the start alone, which is a call that still runs.
 */
const call = (id: string, content = '{"status":"queued"}'): MobileAgentEvent[] => [
  { type: "tool_use_start", id, name: "send_message", input: { to: "agent:Ada" } },
  { type: "tool_result", id, name: "send_message", content },
];
const TEXT = { type: "text_delta", text: "And" };

test.each([
  ["one alone", call("a"), ["tool"]],
  ["three in a row", [call("a"), call("b"), call("c")], [3]],
  [
    "with empty lines between them",
    [call("a"), { type: "text_delta", text: "\n\n" }, call("b")],
    [2],
  ],
  ["two runs", [call("a"), call("b"), TEXT, call("c"), call("d")], [2, "text", 2]],
  [
    "a sub-agent's between two",
    [call("a"), call("b", "Sent."), call("c")],
    ["tool", "tool", "tool"],
  ],
  ["one that still runs", [call("a"), call("b").slice(0, 1)], ["tool", "step"]],
])("messages to other agents: %s", (_, events, drawn) => {
  const blocks = createBlockReader()(events.flat(), true);
  // A group is read as its number of calls, so [2, "text", 2] means two pairs with text between
  // them.
  expect(blocks.map((block) => (block.kind === "sends" ? block.calls.length : block.kind))).toEqual(
    drawn,
  );
});
