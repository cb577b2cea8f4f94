import type { Token } from "markdown-it";
import { reuse } from "../../lib/reuse.ts";
import { type BlockPart, type MarkdownBlock, type Parsed, parseBlocks } from "./blocks.ts";

/** A text in its blocks. Blocks and parts that a longer text leaves as they are stay the same objects. */
export interface MarkdownDocument extends Parsed {
  readonly text: string;
}

const EMPTY: MarkdownDocument = { text: "", blocks: [], definitions: null };

/**
 * A reply grows word by word, and only its end is read anew. A finished text is read as a whole,
 * and of what was read before it keeps only what has come out the same.
 */
export function readMarkdown(
  text: string,
  before: MarkdownDocument = EMPTY,
  isGrowing = false,
): MarkdownDocument {
  const isContinued = isGrowing && !before.definitions && text.startsWith(before.text);
  const continued = isContinued ? readOn(text, before.blocks) : null;
  const { blocks, definitions } =
    continued && !continued.definitions ? continued : parseBlocks(text, 0, isGrowing);
  return {
    text,
    definitions: reuse(before.definitions, definitions),
    blocks: blocks.map((block, index) => reuseBlock(before.blocks[index], block)),
  };
}

/**
 * Two things can still change: the last item, row, line of code or block, and the one before it,
 * which a half-written line may turn out to continue.
 */
function readOn(text: string, blocks: readonly MarkdownBlock[]): Parsed {
  const isWithinLast = (blocks.at(-1)?.parts.length ?? 0) >= 2;
  const settled = blocks.slice(0, isWithinLast ? -1 : -2);
  const open = blocks[settled.length];
  const start = settled.at(-1)?.end ?? 0;
  const rest =
    (open && readOnWithin(text, open, open.parts.slice(0, isWithinLast ? -2 : -1))) ??
    parseBlocks(text.slice(start), start, true);
  return { ...rest, blocks: [...settled, ...rest.blocks] };
}

/** Reads a block as if its settled parts weren't there. Null where they turn out to change too. */
function readOnWithin(
  text: string,
  block: MarkdownBlock,
  settled: readonly BlockPart[],
): Parsed | null {
  const from = settled.at(-1)?.end;
  if (from === undefined) return null;
  const { opening } = block;
  const rest = parseBlocks(opening + text.slice(from), from - opening.length, true);
  const [tail, ...after] = rest.blocks;
  if (!tail || tail.tokens[0]?.type !== block.tokens[0]?.type) return null;
  const parts = [...settled, ...tail.parts];
  // What only looked like an item may have been the reason for the list's spacing.
  if (parts.length < block.parts.length) return null;

  // A blank line between any two items spaces the whole list out.
  const paragraphs = tail.parts.flatMap(({ tokens }) => tokens.filter(isItemParagraph));
  if (isSpacedOut(settled)) for (const paragraph of paragraphs) paragraph.hidden = false;
  else if (isSpacedOut(tail.parts)) return null;
  return { ...rest, blocks: [{ ...block, parts, end: tail.end }, ...after] };
}

const isItemParagraph = ({ tag, level }: Token): boolean => tag === "p" && level === 2;

function isSpacedOut(parts: readonly BlockPart[]): boolean {
  if (parts[0]?.tokens[0]?.tag !== "li") return false;
  const item = parts.find(({ tokens }) => tokens.some(isItemParagraph));
  return item?.tokens.find(isItemParagraph)?.hidden === false;
}

function reuseBlock(known: MarkdownBlock | undefined, block: MarkdownBlock): MarkdownBlock {
  if (!known || known === block) return block;
  const parts = block.parts.map((part, index) => reusePart(known.parts[index], part));
  const isSame =
    known.start === block.start &&
    known.end === block.end &&
    known.opening === block.opening &&
    areSame(known.tokens, block.tokens) &&
    known.parts.length === parts.length &&
    parts.every((part, index) => part === known.parts[index]);
  return isSame ? known : { ...block, parts };
}

const reusePart = (known: BlockPart | undefined, part: BlockPart): BlockPart =>
  known?.end === part.end && known.code === part.code && areSame(known.tokens, part.tokens)
    ? known
    : part;

/** In all that is drawn of them. */
const areSame = (known: readonly Token[], tokens: readonly Token[]): boolean =>
  known === tokens ||
  (known.length === tokens.length && known.every((token, at) => isSameToken(token, tokens[at])));

const isSameToken = (a: Token, b: Token | undefined): boolean =>
  a.type === b?.type &&
  a.tag === b.tag &&
  a.content === b.content &&
  a.info === b.info &&
  a.hidden === b.hidden &&
  reuse(a.attrs, b.attrs) === a.attrs &&
  reuse(a.meta, b.meta) === a.meta &&
  areSame(a.children ?? [], b.children ?? []);
