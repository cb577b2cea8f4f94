import MarkdownIt, { type Env, type Token } from "markdown-it";
import footnotes from "markdown-it-footnote";
import { asWritten } from "./as-written.ts";
import { bareLinks } from "./bare-links.ts";
import { deepBlocks } from "./deep-blocks.ts";
import { emphasis } from "./emphasis.ts";
import { formulas } from "./formulas.ts";
import { halfWritten } from "./half-written.ts";
import { tables } from "./tables.ts";
import { taskLists } from "./task-lists.ts";

export interface MarkdownDocument {
  readonly text: string;
  readonly blocks: readonly MarkdownBlock[];
  /** The links and footnotes that it names, which any of its blocks may use. */
  readonly definitions?: Env | undefined;
}

/** What stands at the top level of a text: a paragraph, a heading, a whole list. */
export interface MarkdownBlock {
  readonly tokens: readonly Token[];
  /** Where the text goes on after it. */
  readonly end: number;
}

const parser = new MarkdownIt({ linkify: true })
  .use(footnotes)
  // A note stays where it was written.
  .disable(["footnote_inline", "footnote_tail"])
  .use(formulas)
  .use(asWritten)
  .use(tables)
  .use(deepBlocks)
  .use(halfWritten)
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

const EMPTY: MarkdownDocument = { text: "", blocks: [] };

/** Only the end of a text that has grown is read anew. */
export function readMarkdown(
  text: string,
  before: MarkdownDocument = EMPTY,
  isGrowing = false,
): MarkdownDocument {
  const goesOn = !before.definitions && text.startsWith(before.text);
  // A half-written line may turn out to continue the block before it.
  const settled = goesOn ? before.blocks.slice(0, -2) : [];
  const start = settled.at(-1)?.end ?? 0;
  const rest = parse(text.slice(start), start, isGrowing);
  if (rest.definitions && start > 0) return readMarkdown(text, EMPTY, isGrowing);
  return { ...rest, text, blocks: [...settled, ...rest.blocks] };
}

/** The blocks of a text that stands at `offset` in a longer one. */
function parse(text: string, offset: number, isGrowing: boolean) {
  const env: Env = { isGrowing };
  const tokens = parser.parse(text, env);
  // The parser ends a line at a lone carriage return too.
  const lineStarts = [0, ...text.matchAll(/\r\n?|\n/g).map((end) => end.index + end[0].length)];

  const blocks: MarkdownBlock[] = [];
  let first = 0;
  for (const [index, { level, nesting }] of tokens.entries()) {
    if (level > 0 || nesting > 0) continue;
    const block = tokens.slice(first, index + 1);
    // A footnote itself has no lines, only what it says.
    const lineAfter = block.reduce((last, { map }) => Math.max(last, map?.[1] ?? 0), 0);
    blocks.push({ tokens: block, end: offset + (lineStarts[lineAfter] ?? text.length) });
    first = index + 1;
  }
  return { blocks, definitions: "references" in env || "footnotes" in env ? env : undefined };
}

export const readCell = (text: string, definitions: Env = {}): Token[] =>
  parser.parseInline(text, definitions);
