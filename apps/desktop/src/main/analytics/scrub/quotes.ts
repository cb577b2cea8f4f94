import { normalizeModule } from "./modules.ts";
import type { Rule, Span } from "./pieces.ts";

const MAX_KEPT_QUOTE = 40;
const FILE_EXTENSION = /\.[A-Za-z0-9]{1,8}$/;
/** An apostrophe inside a word opens nothing. */
const OPENING_QUOTE = /(?<![\p{L}\p{N}])'|["`‘“]/gu;
const QUOTE_PAIRS: Readonly<Record<string, string>> = { "‘": "’", "“": "”" };

/** Errors quote what the user wrote and the names of the user's files. */
export const QUOTED: Rule = {
  find: (text) => quotations(text).filter(({ isClosed }) => isClosed),
  replace: scrubQuoted,
};

export const cutUnclosedQuotes: Rule = {
  find: (text) =>
    quotations(text)
      .filter(({ isClosed }) => !isClosed)
      .slice(0, 1),
  replace: () => "<text>",
};

function scrubQuoted(span: string): string | undefined {
  const inner = span.slice(1, -1);
  if (inner.length > MAX_KEPT_QUOTE) return "<text>";
  const isUsersFile = FILE_EXTENSION.test(inner) && normalizeModule(inner) !== inner;
  return isUsersFile ? "<file>" : undefined;
}

/** One that is never closed reaches to the end of the text. */
function quotations(text: string): (Span & { readonly isClosed: boolean })[] {
  const found = [];
  // A closing quote that is missing once is missing from there on, and isn't looked for again.
  const missing = new Set<string>();
  let done = 0;
  for (const { index: start, 0: opening } of text.matchAll(OPENING_QUOTE)) {
    const closing = QUOTE_PAIRS[opening] ?? opening;
    if (start < done || missing.has(closing)) continue;
    const end = text.indexOf(closing, start + 1) + 1;
    const isClosed = end > 0;
    if (isClosed) done = end;
    else missing.add(closing);
    found.push({ start, end: isClosed ? end : text.length, isClosed });
  }
  return found;
}
