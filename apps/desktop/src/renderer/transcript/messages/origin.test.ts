import { expect, test } from "vitest";
import type { OriginDetail } from "../../../shared/conversations.ts";
import { agentOriginDetail, originLabel } from "./origin-detail.ts";
import { agentMessageBody, handoffBody, notificationRowLabel } from "./origin-text.ts";

const at = new Date(new Date().getFullYear(), 0, 5, 14, 5).toISOString();

test.each<[string, OriginDetail | undefined, string]>([
  [
    "routine",
    { kind: "routine", title: " Mail ", scheduledFor: at },
    "Routine · Mail · 5 Jan 14:05",
  ],
  ["routine", { kind: "routine", title: "Mail", scheduledFor: "soon" }, "Routine · Mail"],
  ["routine", { kind: "routine", scheduledFor: at }, "Scheduled run"],
  ["routine", { kind: "goal", title: "Mail" }, "Scheduled run"],
  ["goal", { kind: "goal", iteration: 3 }, "Goal · iteration 3"],
  ["goal", { kind: "goal", iteration: 0 }, "Goal"],
  ["wake", { kind: "wake", note: "x".repeat(121) }, `Wake-up · ${"x".repeat(119)}…`],
  ["telepathy", undefined, "System message"],
])("a run of the origin %s with %j reads %j", (origin, detail, label) => {
  expect(originLabel(origin, detail)).toBe(label);
});

test("an agent's message needs all of its details", () => {
  const detail = { kind: "agent", fromAgentId: "a", fromAgentName: "Ada", threadId: "t" } as const;
  expect(agentOriginDetail(detail)).toBeNull();
  expect(agentOriginDetail({ ...detail, messageId: "m" })).toMatchObject({ fromAgentName: "Ada" });
});

const element = (id: string, body: string) =>
  `<agent-message id="${id}" from="x">\n${body}\n</agent-message id="${id}">`;

test.each([
  ["plain words", "plain words"],
  [element("other", "no") + element("own", "yes"), "yes"],
  [element("other", `quotes ${element("own", "yes")}`), "yes"],
  [element("other", "only"), "only"],
  ['<agent-message id="own">torn', ""],
])("the body of %j is %j", (text, body) => {
  expect(agentMessageBody(text, "own")).toBe(body);
});

test.each([
  ["<summary>Built</summary> <summary> </summary><summary>Tested</summary>", "Built · Tested"],
  ['<subagent-message from="A &amp;lt; B">', "Message from A &lt; B"],
  ["anything else", "Background task update"],
])("the notification %j reads %j", (text, label) => {
  expect(notificationRowLabel(text)).toBe(label);
});

test("a handed-over request loses only its first line about the chat", () => {
  const line = "(Started from your chat “Plans”.)";
  expect(handoffBody(`${line}\n\nWrite it.`)).toBe("Write it.");
  expect(handoffBody(` ${line}\nWrite it.`)).toBe(` ${line}\nWrite it.`);
});
