import MarkdownIt, { type Env, type Token } from "markdown-it";
import footnotes from "markdown-it-footnote";
import { withLastLineClosed } from "./half-written.ts";
import { taskLists } from "./task-lists.ts";
import { wwwLinks } from "./www-links.ts";

/** A text in its top-level blocks. Blocks that a longer text leaves as they are stay the same objects. */
export interface MarkdownDocument {
  readonly text: string;
  readonly blocks: readonly MarkdownBlock[];
  /** It names links or footnotes, which any of its blocks may use. */
  readonly hasDefinitions: boolean;
}

export interface MarkdownBlock {
  readonly tokens: readonly Token[];
  /** Empty for the list of footnotes, which is gathered from the whole text. */
  readonly source: string;
  /** Where the text goes on after the block. */
  readonly end: number;
}

const parser = new MarkdownIt({ linkify: true })
  .use(footnotes)
  .disable("footnote_inline")
  .use(taskLists)
  .use(wwwLinks);

const EMPTY: MarkdownDocument = { text: "", blocks: [], hasDefinitions: false };

/**
 * A reply grows word by word, and only its end can still change: its last block, and the one before
 * that a half-written line may turn out to continue. A finished text is read as a whole.
 */
export function readMarkdown(
  text: string,
  before: MarkdownDocument = EMPTY,
  isGrowing = false,
): MarkdownDocument {
  const isContinued = isGrowing && !before.hasDefinitions && text.startsWith(before.text);
  const settled = isContinued ? before.blocks.slice(0, -2) : [];
  const rest = parse(text, settled.at(-1)?.end ?? 0, isGrowing);
  const { blocks, hasDefinitions } = rest.hasDefinitions ? parse(text, 0, isGrowing) : rest;
  return {
    text,
    hasDefinitions,
    blocks: (hasDefinitions ? blocks : [...settled, ...blocks]).map((block, index) => {
      const known = before.blocks[index];
      // What began as a definition may have turned out to be none.
      const dependsOnOthers =
        (hasDefinitions || before.hasDefinitions) && /\[|^$/.test(block.source);
      const isSame = known?.source === block.source && known.end === block.end;
      return isSame && !dependsOnOthers ? known : block;
    }),
  };
}

function parse(text: string, start: number, isGrowing: boolean): Omit<MarkdownDocument, "text"> {
  const env: Env = {};
  let rest = text.slice(start);
  let tokens = parser.parse(rest, env);
  if (isGrowing && tokens.at(-1)?.tag !== "code") {
    rest = withLastLineClosed(rest);
    tokens = parser.parse(rest, env);
  }
  const lines = lineStarts(rest);
  const blocks: MarkdownBlock[] = [];
  let first = 0;
  let depth = 0;
  tokens.forEach(({ nesting }, index) => {
    depth += nesting;
    if (depth > 0) return;
    const [from = 0, to = 0] = tokens[first]?.map ?? [];
    const end = lines[to] ?? rest.length;
    blocks.push({
      tokens: tokens.slice(first, index + 1),
      source: rest.slice(lines[from], end),
      end: start + end,
    });
    first = index + 1;
  });
  return { blocks, hasDefinitions: "references" in env || "footnotes" in env };
}

/** The parser ends a line at a lone carriage return too. */
const lineStarts = (text: string): number[] => [
  0,
  ...text.matchAll(/\r\n?|\n/g).map((end) => end.index + end[0].length),
];
