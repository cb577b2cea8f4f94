/*
 * Turns a stack's text, or frames that arrive as data, into a capped list of frames. Text is read
 * line by line into source frames, which then go through the same check as arriving data, so both
 * routes end under one set of rules. Entries that can't be read are skipped, and the order is
 * kept.
 */
import { isCount, isRecord } from "../../../shared/records.ts";
import { isOwnModule, normalizeModule } from "./modules.ts";
import { looksLikeSecret } from "./secret-text.ts";

export const MAX_ERROR_FRAMES = 30;

const MAX_POSITION = 10_000_000;
const MAX_STACK_LINE = 2048;
const MAX_FN_LENGTH = 128;
const ANONYMOUS = "<anonymous>";
const IDENTIFIER = /^[A-Za-z_$][\w$]*$/;

interface SourceFrame {
  readonly fn: string;
  readonly module: string;
  readonly line: number;
  readonly col: number;
  readonly in_app: boolean;
}

export type ErrorStackFrame =
  SourceFrame | { readonly binary: "app" | "system"; readonly offset: number };

/** Innermost first. */
export function framesFromStack(stack: string): ErrorStackFrame[] {
  const found = firstFound(stack.split("\n"), stackLineFrame, MAX_ERROR_FRAMES);
  // Stack lines are read without a limit on positions; this second pass drops those beyond
  // MAX_POSITION, such as /a.js:10000001:1.
  return parseFrames(found, MAX_ERROR_FRAMES);
}

/** Of frames that arrive as data, those that are well-formed and give nothing away. */
export const parseFrames = (list: readonly unknown[], max: number): ErrorStackFrame[] =>
  firstFound(list, parseFrame, max);

function firstFound<From, To>(
  list: readonly From[],
  parse: (item: From) => To | undefined,
  max: number,
): To[] {
  const found: To[] = [];
  for (const item of list) {
    if (found.length >= max) break;
    const parsed = parse(item);
    if (parsed !== undefined) found.push(parsed);
  }
  return found;
}

/** Reads "at name (file:line:column)" and "at file:line:column". */
function stackLineFrame(text: string): SourceFrame | undefined {
  if (text.length > MAX_STACK_LINE) return undefined;
  const call = /^\s*at (?:async )?(.+)$/.exec(text.trimEnd())?.[1];
  if (call === undefined) return undefined;
  // Without a name in front, opening is -1: the whole call is the location, and the name stays
  // empty and becomes <anonymous>.
  const opening = call.endsWith(")") ? call.indexOf(" (") : -1;
  const location = opening < 0 ? call : call.slice(opening + 2, -1);
  const position = /:(\d+):(\d+)$/.exec(location);
  // Evaluated code ends in a position too, as in "eval at f (/a.js:1:2), <anonymous>:1:2", so its
  // prefix has to rule it out.
  if (!position || location.startsWith("eval at ")) return undefined;

  const name = call
    .slice(0, Math.max(opening, 0))
    .replace(/^new /, "")
    .replace(/ \[as [^\s\]]+\]$/, "");
  const module = normalizeModule(fileLocation(location.slice(0, position.index)));
  return {
    fn: isFunctionName(name) ? name : ANONYMOUS,
    module,
    line: Number(position[1]),
    col: Number(position[2]),
    in_app: isOwnModule(module),
  };
}

function fileLocation(location: string): string {
  if (!location.startsWith("file://")) return location;
  const path = location.slice("file://".length);
  try {
    // Throws on a malformed escape such as a lone %; the path is then used undecoded.
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

function parseFrame(raw: unknown): ErrorStackFrame | undefined {
  if (!isRecord(raw)) return undefined;
  if (Object.hasOwn(raw, "binary")) {
    const { binary, offset } = raw;
    const isKnown = binary === "app" || binary === "system";
    return isKnown && isCount(offset) ? { binary, offset } : undefined;
  }
  const { fn, module, line, col, in_app } = raw;
  const isSound =
    isFunctionName(fn) &&
    typeof module === "string" &&
    isPosition(line) &&
    isPosition(col) &&
    typeof in_app === "boolean";
  // Built anew from the checked fields, so extra keys in the data don't travel along.
  return isSound ? { fn, module: normalizeModule(module), line, col, in_app } : undefined;
}

const isPosition = (value: unknown): value is number => isCount(value) && value <= MAX_POSITION;

/**
 * The dotted parts are judged one by one: Map.a1b2c3d4e5f6a7b8c9d0 fails because its second part
 * is a run of 20 characters with both letters and digits. <anonymous> has to pass, as frames from
 * a stack bring it to the second check.
 */
const isFunctionName = (value: unknown): value is string =>
  typeof value === "string" &&
  value.length <= MAX_FN_LENGTH &&
  value
    .split(".")
    .every((part) => part === ANONYMOUS || (IDENTIFIER.test(part) && !looksLikeSecret(part)));
