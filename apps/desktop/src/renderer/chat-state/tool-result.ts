/*
 * Puts the result of a tool call into a few words. `resultSummary` settles missing results, sent
 * messages, errors and to-do lists first; for the rest it takes the envelope off and counts what
 * suits the tool. The order matters, because an error's text must not be counted as output.
 */
import { isRecord } from "../../shared/records.ts";
import { formatBytes } from "../words/format-bytes.ts";
import {
  parseSendMessageResult,
  sendMessageOutcome,
  sendMessageRecipient,
} from "./send-message-result.ts";
import { readToolText } from "./tool-envelope.ts";
import { truncate } from "./tool-input.ts";
import { isTodoWrite, normalizeTool } from "./tool-names.ts";

const MAX_ERROR = 40;
const MAX_INLINE_WORDS = 40;

/** What a listing holds in place of entries. */
export const EMPTY_DIRECTORY = "(empty directory)";

/** A few words on what a call gave, for its collapsed line. */
export function resultSummary(
  name: string,
  content: string | undefined,
  isError = false,
  details?: unknown,
  input?: unknown,
): string {
  // An empty string is a result and goes on, to "no output" for instance.
  if (content === undefined) return "";
  // A failed send is worded as an error, and an answer that can't be parsed as ordinary output.
  const sent = name === "send_message" && !isError ? parseSendMessageResult(content) : null;
  if (sent) return sendMessageOutcome(sent, sendMessageRecipient(input));
  if (isError) return truncate(firstLine(content), MAX_ERROR) || "failed";
  if (isTodoWrite(name)) return "";

  const body = readToolText(content).content;
  const lines = countLines(body);
  switch (normalizeTool(name)) {
    case "edit":
      return diffStat(editDiff(name, details));
    case "read":
      return count(lines, "line", "lines");
    case "ls": {
      if (body === EMPTY_DIRECTORY) return "empty";
      // Looked for in the whole content, since the body has lost its closing count. The stated
      // number wins over the lines: "a", "b" and "(1 entry)" give "1 entry".
      const declared = /\((\d+) entr(?:y|ies)\)/.exec(content)?.[1];
      return count(declared ? Number(declared) : lines, "entry", "entries");
    }
    case "grep":
    case "find":
      return lines === 0 ? "no matches" : count(lines, "match", "matches");
    case "web_search": {
      // Counts only the lines that open a result, such as "1. [A](x)", and not the text below
      // them.
      const results = body.split("\n").filter((line) => /^\d+\. \[/.test(line)).length;
      return results === 0 ? "no results" : count(results, "result", "results");
    }
    case "web_fetch":
      // Size in UTF-8 bytes, not characters: 1024 times "é" is 2048 bytes, "2.0 KB".
      return formatBytes(new TextEncoder().encode(body).length);
    default:
      if (lines === 0) return "no output";
      return lines === 1 && body.length <= MAX_INLINE_WORDS
        ? body.trim()
        : count(lines, "line", "lines");
  }
}

/** What an edit has changed; empty for any other call. */
export function editDiff(name: string, details: unknown): string {
  // `details` may have any shape; whatever isn't a diff with text in it becomes an empty string.
  const diff = normalizeTool(name) === "edit" && isRecord(details) ? details.diff : "";
  return typeof diff === "string" && diff.trim() !== "" ? diff : "";
}

/** The added and removed lines of an edit, as "+3 -1". */
function diffStat(diff: string): string {
  const lines = diff.split("\n");
  // The lookahead passes over the "+++" file heading, as the next pattern does over "---".
  const added = lines.filter((line) => /^\+(?!\+\+)/.test(line)).length;
  const removed = lines.filter((line) => /^-(?!--)/.test(line)).length;
  return added || removed ? `+${added} -${removed}` : "";
}

/** Short enough to stand in the tool's block itself. */
export const fitsInline = (body: string): boolean => countLines(body) <= 3 && body.length <= 200;

/**
 * Outer blank lines don't count: "one\ntwo\n" has two lines, and whitespace alone has none.
 */
const countLines = (text: string): number =>
  text.trim() === "" ? 0 : text.trim().split("\n").length;

const firstLine = (text: string): string => text.trim().split("\n", 1)[0]?.trim() ?? "";

const count = (n: number, one: string, many: string): string => `${n} ${n === 1 ? one : many}`;
