import type { CodeLine } from "../code/tokens.ts";
import type { Highlighter } from "../code/use-highlighter.ts";
import { type Span, withChanges } from "./line-changes.ts";

export type DiffLineKind = "added" | "removed" | "separator" | "context";

/** A line of the edit tool's numbered diff. */
export interface DiffLine {
  readonly kind: DiffLineKind;
  /** The marker and the line's number; empty for a line without one. */
  readonly gutter: string;
  readonly code: string;
  readonly tokens: CodeLine;
  /** What differs from the line that it replaces, or that replaces it. */
  readonly change?: Span;
}

/** In characters: the page stands still while a diff is coloured. */
const MAX_COLOURED = 30_000;

export function diffLines(
  diff: string,
  language: string | undefined,
  highlighter?: Highlighter,
): DiffLine[] {
  const lines = diff.split("\n").map(readLine);
  const code = lines.map((line) => line.code).join("\n");
  const highlighted =
    code.length < MAX_COLOURED
      ? highlighter?.highlight(code, language ?? highlighter.guessLanguage(code))
      : null;
  return withChanges(lines).map((line, index) => ({
    ...line,
    tokens: highlighted?.[index] ?? [{ text: line.code }],
  }));
}

function readLine(line: string): Pick<DiffLine, "kind" | "gutter" | "code"> {
  const kind = classifyLine(line);
  if (kind === "separator") return { kind, gutter: "", code: "" };
  const gutter = /^.\s*\d+\s?/.exec(line)?.[0] ?? "";
  return { kind, gutter, code: line.slice(gutter.length) };
}

function classifyLine(line: string): DiffLineKind {
  if (line.startsWith("+")) return "added";
  if (line.startsWith("-")) return "removed";
  return line.trim() === "..." ? "separator" : "context";
}
