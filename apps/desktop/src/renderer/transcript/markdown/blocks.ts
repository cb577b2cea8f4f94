import MarkdownIt, { type Env, type Token } from "markdown-it";
import footnotes from "markdown-it-footnote";
import { asWritten } from "./as-written.ts";
import { bareLinks } from "./bare-links.ts";
import { deepBlocks } from "./deep-blocks.ts";
import { emphasis } from "./emphasis.ts";
import { withLastLineClosed } from "./half-written.ts";
import { tables } from "./tables.ts";
import { taskLists } from "./task-lists.ts";

/** What stands at the top level of a text: a paragraph, a heading, a whole list. */
export interface MarkdownBlock {
  /** Without those of its parts. */
  readonly tokens: readonly Token[];
  /** A list's items, a table's rows, the lines of fenced code. */
  readonly parts: readonly BlockPart[];
  /** The text before its parts: a table's head, the opening fence. */
  readonly opening: string;
  readonly start: number;
  /** Where the text goes on after it. */
  readonly end: number;
}

export interface BlockPart {
  readonly tokens: readonly Token[];
  /** A line of fenced code has this in place of tokens. */
  readonly code?: string;
  readonly end: number;
}

export interface Parsed {
  readonly blocks: readonly MarkdownBlock[];
  /** The links and footnotes that it names, which any of its blocks may use. */
  readonly definitions: Env | null;
}

const parser = new MarkdownIt({ linkify: true })
  .use(footnotes)
  // A note stays where it was written.
  .disable(["footnote_inline", "footnote_tail"])
  .use(asWritten)
  .use(tables)
  .use(deepBlocks)
  .use(taskLists)
  .use(emphasis)
  .use(bareLinks);

/**
 * The parser would show every other address that it distrusts as raw text too: a file's, or a whole
 * drawing in Base64. No link is followed here, and a picture can't act. "react@18.2.0" is no address.
 */
parser.validateLink = (address) => !/^\s*(?:java|vb)script:|^mailto:[^?]*\.\d+$/i.test(address);

/** It would write "my file" for "my%20file", which leads nowhere once it is copied. */
parser.normalizeLinkText = (address) => address;

/** The blocks of a text that stands at `offset` in a longer one. */
export function parseBlocks(written: string, offset: number, isGrowing: boolean): Parsed {
  let env: Env = {};
  let tokens = parser.parse(written, env);
  const isInCode = tokens.findLast(({ nesting }) => nesting >= 0)?.tag === "code";
  const text = isGrowing && !isInCode ? withLastLineClosed(written) : written;
  if (text !== written) {
    env = {};
    tokens = parser.parse(text, env);
  }
  const starts = lineStarts(text);
  const startOf = (line = 0) => offset + (starts[line] ?? text.length);

  const blocks = siblings(tokens).map((tokens): MarkdownBlock => {
    const [from = 0, to = 0] = tokens[0]?.map ?? [];
    const { frame, openingLines, parts } = takeApart(tokens, startOf);
    const opening = text.slice(starts[from], starts[from + openingLines]);
    return { tokens: frame, parts, opening, start: startOf(from), end: startOf(to) };
  });
  return { blocks, definitions: "references" in env || "footnotes" in env ? env : null };
}

/** The element of a block in which its parts stand. */
export const holdsParts = ({ type, level }: Token): boolean =>
  type === "tbody_open" ? level === 1 : level === 0 && type.endsWith("_list_open");

function takeApart(tokens: Token[], startOf: (line?: number) => number) {
  const [first] = tokens;
  if (first?.type === "fence") {
    const firstLine = (first.map?.[0] ?? 0) + 1;
    const lines = first.content.match(/[^\n]*\n|[^\n]+/g) ?? [];
    const parts = lines.map((code, at) => ({ tokens: [], code, end: startOf(firstLine + at + 1) }));
    first.content = "";
    return { frame: tokens, openingLines: 1, parts };
  }
  const holder = tokens.findIndex(holdsParts);
  if (holder < 0) return { frame: tokens, openingLines: 0, parts: [] };
  const isTable = first?.type === "table_open";
  const closing = isTable ? -2 : -1;
  return {
    frame: [...tokens.slice(0, holder + 1), ...tokens.slice(closing)],
    openingLines: isTable ? 2 : 0,
    parts: siblings(tokens.slice(holder + 1, closing)).map((tokens) => ({
      tokens,
      end: startOf(tokens[0]?.map?.[1]),
    })),
  };
}

/** Each of the outermost elements with all that is in it. */
function siblings(tokens: readonly Token[]): Token[][] {
  const groups: Token[][] = [];
  let depth = 0;
  for (const token of tokens) {
    if (depth === 0) groups.push([]);
    groups.at(-1)?.push(token);
    depth += token.nesting;
  }
  return groups;
}

/** The parser ends a line at a lone carriage return too. */
const lineStarts = (text: string): number[] => [
  0,
  ...text.matchAll(/\r\n?|\n/g).map((end) => end.index + end[0].length),
];
