/*
 * Turns the input of a tool call, whose shape isn't known, into what the chat shows: a line, a
 * list of fields or to-do items. `summarize` tries the special tools first, then the tool's
 * primary fields, then any text at all. `formatVisibleDetails` asks it for the same line in order
 * to leave out a field that the line shows whole.
 */
import { isNonemptyString, isRecord } from "../../shared/records.ts";
import { truncateText } from "../words/truncate-text.ts";
import { parseSendMessageResult, sendMessageRecipient } from "./send-message-result.ts";
import { isTodoWrite, normalizeTool } from "./tool-names.ts";

export interface ToolDetailLine {
  readonly key: string;
  readonly value: string;
}

export interface TodoItem {
  readonly content: string;
  readonly status?: "pending" | "in_progress" | "completed";
  readonly id?: string;
}

/** The fields that say most about a call, in the order in which they are tried. */
const PRIMARY_KEYS = new Map([
  ["bash", ["command"]],
  ["write", ["path"]],
  ["edit", ["path"]],
  ["read", ["path"]],
  ["find", ["pattern"]],
  ["grep", ["pattern", "query"]],
  ["ls", ["path", "directory"]],
  ["web_search", ["query"]],
  ["web_fetch", ["url"]],
  ["load_skill", ["name"]],
  ["create_skill", ["name"]],
  ["browser_open", ["url"]],
  ["browser_navigate", ["url", "action"]],
  ["browser_snapshot", ["mode"]],
  ["browser_tabs", ["action"]],
  ["browser_profiles", ["action"]],
]);

/** What the result shows already, or the summary in other words. */
const HIDDEN_KEYS = new Map([
  ["read", ["offset", "limit"]],
  ["write", ["content"]],
  ["browser_act", ["action", "ref"]],
]);

/** A call in one line; empty when its input says nothing. */
export function summarize(name: string, input: unknown, result?: string): string {
  if (typeof input !== "object" || input === null) return "";
  const values = input as Readonly<Record<string, unknown>>;

  const todos = isTodoWrite(name) && todosIn(input);
  if (todos && todos.length > 0) {
    return `${todos.filter(({ status }) => status === "completed").length}/${todos.length} done`;
  }
  const sent = name === "send_message" ? parseSendMessageResult(result) : null;
  // Without a result yet, the message is worded as sent. A result that can't be parsed falls
  // through to the first text in the input.
  if (sent || (name === "send_message" && result === undefined)) {
    const recipient = sendMessageRecipient(input);
    return recipient && `${sent?.status === "refused" ? "To" : "Sent to"} ${recipient}`;
  }
  const tool = normalizeTool(name);
  if (tool === "browser_act") {
    return truncate([values.action, values.ref].filter(isNonemptyString).join(" "));
  }
  // An empty or non-text field is passed over for the next key: "grep" without a pattern shows its
  // query.
  const primary = PRIMARY_KEYS.get(tool)
    ?.map((key) => values[key])
    .find(isNonemptyString);
  // The command is shortened before the cut, so that a long program path doesn't use up the room.
  if (primary !== undefined) return truncate(tool === "bash" ? shortenCommand(primary) : primary);
  return truncate(Object.values(input).find(isNonemptyString) ?? "");
}

/** The input's fields that the summary doesn't show, whole: nobody trusts what can't be read. */
export function formatVisibleDetails(name: string, input: unknown): ToolDetailLine[] {
  const hidden = HIDDEN_KEYS.get(normalizeTool(name)) ?? [];
  const summary = summarize(name, input);
  // Compared with the finished line: a command that was cut or lost its path differs from it and
  // stays listed.
  return formatDetails(input).filter(
    ({ key, value }) => !hidden.includes(key) && !(summary && value === summary),
  );
}

function formatDetails(input: unknown): ToolDetailLine[] {
  // Input that is no record becomes a single line, and a falsy one none.
  if (!isRecord(input)) return input ? [{ key: "input", value: formatValue(input) }] : [];
  return Object.entries(input).map(([key, value]) => ({ key, value: formatValue(value) }));
}

const MAX_LINE = 80;

function formatValue(value: unknown): string {
  if (typeof value === "string") return value;
  const line = JSON.stringify(value);
  return line.length > MAX_LINE ? JSON.stringify(value, null, 2) : line;
}

/** Null when the input holds no to-do list. */
export function todosIn(input: unknown): TodoItem[] | null {
  const todos = isRecord(input) ? input.todos : null;
  if (!Array.isArray(todos)) return null;
  const items = todos.filter(
    (item): item is TodoItem => isRecord(item) && typeof item.content === "string",
  );
  // An empty list stays a list, but one whose entries are all unusable counts as none: `[{ x: 1
  // }]` gives null.
  return items.length > 0 || todos.length === 0 ? items : null;
}

/** Cuts a text; of a path the file's name stays whole. */
export function truncate(text: string, max = 60): string {
  if (text.length <= max) return text;
  // The name includes its separator. Text with whitespace is not treated as a path.
  const [file] = /[\\/][^\\/]*$/.exec(text) ?? [];
  if (file && !/\s/.test(text)) {
    // One place is for the ellipsis: with a name of 20 and a limit of 60, 39 characters are kept
    // in front. If fewer than four would remain, the plain cut applies.
    const kept = max - file.length - 1;
    if (kept >= 4) return `${truncateText(text, kept)}…${file}`;
  }
  // Here the ellipsis comes on top of the limit, so 61 characters become 60 and "…".
  return `${truncateText(text, max)}…`;
}

/** "/usr/bin/git status" reads "git status". */
export const shortenCommand = (command: string): string =>
  command.replace(/^(?:~|\.{1,2})?\/(?:\S*\/)?([^\s/]+)(?=\s|$)/, "$1");
