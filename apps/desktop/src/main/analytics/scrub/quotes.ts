import { isBuiltin } from "node:module";
import { normalizeModule } from "./modules.ts";
import { ERROR_CODE } from "./paths.ts";
import type { Rule, Span } from "./pieces.ts";

const MAX_KEPT_QUOTE = 40;
const FILE_EXTENSION = /\.[A-Za-z0-9]{1,8}$/;
const IS_CODE = new RegExp(`^${ERROR_CODE}$`);
const PACKAGE = /^(?:@[\w-]+\/)?[\w-]+(?:\/[\w.-]+)*$/;
/** A property as the runtime names it: "reading 'map'". */
const PROPERTY = /^[a-z][A-Za-z]{0,30}$/;
const PUNCTUATION = /^[^\p{L}\p{N}]$/u;

/** An apostrophe inside a word opens nothing, and closes nothing. */
const OPENING = /(?:\b(?:module|package|reading|setting) )?(\\*)((?<![\p{L}\p{N}])'|["`‘“])/gu;
const CLOSING: Readonly<Record<string, string>> = {
  "'": String.raw`'(?![\p{L}\p{N}])`,
  "‘": String.raw`’(?![\p{L}\p{N}])`,
  "“": "”",
};

/** Errors quote what people wrote and the names of their files. Only parts of the code itself stay. */
export const QUOTED: Rule = { find: quotations, replace: scrubQuoted };

function scrubQuoted(span: string): string {
  const [, asked = "", quoted = ""] = /^(\w+ )?(.*)$/su.exec(span) ?? [];
  const inner = quoted.slice(1, -1);
  const isHarmless =
    isBuiltin(inner) ||
    IS_CODE.test(inner) ||
    PUNCTUATION.test(inner) ||
    normalizeModule(inner) === inner ||
    (asked && (asked.endsWith("ing ") ? PROPERTY : PACKAGE).test(inner));
  if (isHarmless) return span;
  const isFile = FILE_EXTENSION.test(inner) && inner.length <= MAX_KEPT_QUOTE;
  return asked + (isFile ? "<file>" : "<text>");
}

/** A quotation that is never closed reaches to the end of the text. */
function quotations(text: string): Span[] {
  const found: Span[] = [];
  let done = 0;
  for (const { index, 0: opening, 1: slashes = "", 2: mark = "" } of text.matchAll(OPENING)) {
    if (index < done) continue;
    // JSON inside JSON: as many backslashes stand before the closing quote as before the opening one.
    const closing = String.raw`(?<!\\)\\{${slashes.length}}${CLOSING[mark] ?? mark}`;
    const rest = new RegExp(closing, "gu");
    rest.lastIndex = index + opening.length;
    done = rest.test(text) ? rest.lastIndex : text.length;
    found.push({ start: index, end: done });
  }
  return found;
}
