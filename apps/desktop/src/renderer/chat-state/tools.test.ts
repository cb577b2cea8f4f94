/*
 * Tests the words that the chat shows for tool calls: names, one-line summaries, listed fields,
 * results and the step a reply waits for. Most cases are tables of an input and its exact wording,
 * so a changed phrase or limit shows up here. The last group feeds short event lists to the
 * functions that follow a running reply.
 */
import { describe, expect, it } from "vitest";
import {
  formatVisibleDetails,
  shortenCommand,
  summarize,
  todosIn,
  truncate,
} from "./tool-input.ts";
import { toolLabel, toolNamespace } from "./tool-names.ts";
import { resultSummary } from "./tool-result.ts";
import { currentStep, steerWait, usedBrowserTool } from "./tool-step.ts";

// "constructor" would find an inherited member if the names were looked up in a plain object. "__"
// leaves no words, so the label falls back to the name itself.
it.each([
  ["execute_command", "Bash", ""],
  ["TodoWrite", "To-Do List", ""],
  ["github__create_issue", "Create Issue", "Github"],
  ["__x", "X", ""],
  ["constructor", "Constructor", ""],
  ["__", "__", ""],
])("names the tool %s %s", (name, label, namespace) => {
  expect([toolLabel(name), toolNamespace(name)]).toEqual([label, namespace]);
});

/**
 * 20 characters with its slash, which leaves 39 of the 60 for the folders and one for the
 * ellipsis.
 */
const file = `/${"f".repeat(19)}`;
// The fox takes two UTF-16 units, and a cut at 60 would split it, so it goes as a whole and 59
// characters stay. The last two cases get the plain cut: one name is too long to keep, the other
// text has spaces.
it.each([
  ["x".repeat(60), "x".repeat(60)],
  ["x".repeat(61), `${"x".repeat(60)}…`],
  [`${"x".repeat(59)}🦊x`, `${"x".repeat(59)}…`],
  [`${"d".repeat(50)}${file}`, `${"d".repeat(39)}…${file}`],
  [`C:\\${"d".repeat(50)}\\main.ts`, `C:\\${"d".repeat(48)}…\\main.ts`],
  [`dir/${"f".repeat(70)}`, `${`dir/${"f".repeat(70)}`.slice(0, 60)}…`],
  [`${"d ".repeat(25)}${file}`, `${`${"d ".repeat(25)}${file}`.slice(0, 60)}…`],
])("%#: cuts a text, but not the name of a file", (text, cut) => {
  expect(truncate(text)).toBe(cut);
});

// The last three stay as they are: a path that ends in a slash names no program, a leading space
// keeps the pattern from matching, and a path among the arguments isn't the command.
it.each([
  ["/usr/bin/git status", "git status"],
  ["./scripts/build.sh --fast", "build.sh --fast"],
  ["~/bin/x", "x"],
  ["/usr/bin/", "/usr/bin/"],
  [" /usr/bin/git", " /usr/bin/git"],
  ["git log /tmp/x", "git log /tmp/x"],
])("shortens the command %s to %s", (command, short) => {
  expect(shortenCommand(command)).toBe(short);
});

/**
 * One item for each argument, completed where it is true.
 */
const todos = (...done: boolean[]) => ({
  todos: done.map((isDone) => ({ content: "x", status: isDone ? "completed" : "pending" })),
});

// No result is passed here, so the message counts as sent. The unknown tool skips the number and
// takes the first text.
it.each([
  ["bash", { command: "/bin/ls -l" }, "ls -l"],
  ["grep", { query: "needle", path: "src" }, "needle"],
  ["TodoWrite", todos(true, false, false), "1/3 done"],
  ["TodoWrite", { todos: [], note: "Nothing to do" }, "Nothing to do"],
  ["browser_act", { action: "click", ref: "e12" }, "click e12"],
  ["browser_act", { action: "click" }, "click"],
  ["send_message", { to: "agent:Grace", body: "Hi" }, "Sent to Grace"],
  ["unknown", { depth: 3, title: "First text" }, "First text"],
  ["unknown", null, ""],
  ["unknown", 3, ""],
])("%#: sums up a call of %s", (name, input, summary) => {
  expect(summarize(name, input)).toBe(summary);
});

it("calls no message sent that was refused", () => {
  // `map` also passes an index, which this function ignores.
  const sum = (status: string) =>
    summarize("send_message", { to: "agent:Grace" }, JSON.stringify({ status }));
  expect(["queued", "refused"].map(sum)).toEqual(["Sent to Grace", "To Grace"]);
});

// Null tells a broken list from an empty one.
it("finds no list of things to do in what is none", () => {
  expect(todosIn({ todos: [{ x: 1 }] })).toBeNull();
});

it("lists the fields that the summary doesn't show, and each of them whole", () => {
  // `path` is missing from the expected lines because the summary shows it, and `limit` because it
  // is hidden for "read".
  const input = { path: "a.ts", limit: 5, mode: "fast", range: { from: 1 } };
  const range = { key: "range", value: '{"from":1}' };
  expect(formatVisibleDetails("read", input)).toEqual([{ key: "mode", value: "fast" }, range]);
  // Longer than the summary's 60 characters, so the end of the command can be read only in the
  // details.
  const command = `cd /srv && ${"make ".repeat(20)} && rm -rf build`;
  expect(formatVisibleDetails("bash", { command })).toEqual([{ key: "command", value: command }]);
  expect(formatVisibleDetails("bash", { command: "ls" })).toEqual([]);
  expect(formatVisibleDetails("read", "a.ts")).toEqual([{ key: "input", value: "a.ts" }]);
  expect(formatVisibleDetails("read", undefined)).toEqual([]);
});

describe("the words on a result", () => {
  // The "ls" case with two names expects "1 entry": the stated count goes before the counted
  // lines.
  it.each([
    ["bash", "", "no output"],
    ["bash", "done", "done"],
    ["bash", "one\ntwo\n", "2 lines"],
    ["read", "<path>/a.ts</path>\n<type>file</type>\n<content>\n1\n</content>", "1 line"],
    ["ls", "(empty directory)", "empty"],
    ["ls", "<entries>\na\nb\n(1 entry)\n</entries>", "1 entry"],
    ["grep", "", "no matches"],
    ["find", "a\nb", "2 matches"],
    ["web_search", "1. [A](x)\ntext\n2. [B](y)", "2 results"],
    ["web_fetch", "é".repeat(1024), "2.0 KB"],
    ["TodoWrite", "ok", ""],
    ["send_message", '{"status":"queued"}', "Queued until Grace finishes"],
  ])("%#: of %s", (name, content, words) => {
    // The input is the same for each case, but only "send_message" takes its recipient from it.
    expect(resultSummary(name, content, false, undefined, { to: "agent:Grace" })).toBe(words);
  });

  it("shows an error's first line and an edit's changes", () => {
    expect(resultSummary("read", "\n  No such file\nat x", true)).toBe("No such file");
    expect(resultSummary("read", " ", true)).toBe("failed");
    // Five lines begin with a sign, but the two file headings don't count, which leaves two added
    // and one removed.
    const diff = "--- a\n+++ b\n-old\n+new\n+newer";
    expect(resultSummary("edit", "ok", false, { diff })).toBe("+2 -1");
    expect(resultSummary("edit", "ok")).toBe("");
  });
});

describe("the step that a reply is at", () => {
  // The command has 46 characters, enough to be cut at the 40 that a waiting step allows.
  const start = (id: string, name = "bash") => ({
    type: "tool_use_start",
    id,
    name,
    input: { command: `run ${id} ${"x".repeat(40)}` },
  });
  const end = (id: string) => ({ type: "tool_result", id, name: "bash" });

  it("is the call that was opened last and hasn't ended", () => {
    expect(currentStep([start("a"), start("b"), end("b")])?.id).toBe("a");
    // Opening "a" again renews it in its old place, so "b" is still the last.
    expect(currentStep([start("a"), start("b"), start("a")])?.id).toBe("b");
    expect(currentStep([start("a"), end("a")])).toBeNull();
  });

  it("tells why a steer waits", () => {
    const step = currentStep([start("a")]);
    // Under one second no time is shown. The ellipsis counts towards the 40 here: 6 characters of
    // "run a ", 33 of "x" and the sign itself.
    expect(steerWait(step, 999)).toEqual({
      tool: "Bash",
      command: `run a ${"x".repeat(33)}…`,
      elapsed: "",
    });
    expect(steerWait(step, 61_000)?.elapsed).toBe("1m 01s");
  });

  it("knows when there is a browser to watch", () => {
    // This tool shares the "browser_" prefix but doesn't count as using a browser.
    expect(usedBrowserTool([start("a", "browser_profiles")])).toBe(false);
    expect(usedBrowserTool([start("a", "browser_open")])).toBe(true);
  });
});
