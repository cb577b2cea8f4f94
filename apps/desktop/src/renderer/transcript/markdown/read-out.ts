import type { Token } from "markdown-it";
import { useEffect, useRef } from "react";
import { say } from "../../lib/say.ts";
import { plural } from "../../words/plural.ts";
import { detectLanguage } from "../code/languages.ts";
import type { MarkdownDocument } from "./document.ts";
import { columnsOf } from "./tables.ts";
import { taskOf } from "./task-lists.ts";

/** Of a text that is read out: all of it, or what goes on after the blocks that stood there at first. */
export type ReadOut = "all" | "rest";

/** Reads a text out while it comes, each block once it is complete. */
export function useReadOut(
  { text, blocks }: MarkdownDocument,
  isGrowing: boolean,
  readOut: ReadOut | undefined,
): void {
  const saidUntil = useRef<number | null>(null);
  useEffect(() => {
    if (!readOut) return;
    // A single "#" right below a block may begin a heading, or go on in it.
    const last = blocks.findLastIndex(
      ({ end }, at) => !isGrowing || (at < blocks.length - 1 && text.includes("\n", end)),
    );
    const end = blocks[last]?.end ?? 0;
    const from = saidUntil.current ?? (readOut === "all" ? 0 : end);
    saidUntil.current = Math.max(from, end);
    if (end <= from) return;
    const first = blocks.findLastIndex((block) => block.end <= from) + 1;
    for (const { tokens } of blocks.slice(first, last + 1)) {
      const words = inWords(tokens);
      if (words) say(words);
    }
  }, [text, blocks, isGrowing, readOut]);
}

/** A block as somebody would read it to somebody else: of a table or of code, what it is. */
const inWords = (tokens: readonly Token[]): string =>
  tokens
    .flatMap((token) => {
      const text = wordsOf(token).replace(/\s+/g, " ").trim();
      // Between two lines the voice falls.
      return text && /[\p{L}\p{N})"”]$/u.test(text) ? `${text}.` : text || [];
    })
    .join(" ");

function wordsOf(token: Token): string {
  switch (token.type) {
    case "table": {
      const columns = plural(columnsOf(token.info).length, "column");
      return `Table with ${columns} and ${plural(token.content.split("\n").length - 1, "row")}`;
    }
    case "fence":
    case "code_block": {
      const [language = ""] = token.info.trim().split(/\s/);
      const lines = plural(token.content.trimEnd().split("\n").length, "line");
      // To the highlighter HTML is XML.
      const name = (language.length < 3 && detectLanguage(`.${language}`)) || language;
      return `Code, ${lines}${name && `, in ${name}`}`;
    }
    case "list_item_open": {
      const isDone = taskOf(token);
      return isDone === null ? token.info && `${token.info}.` : isDone ? "Done:" : "To do:";
    }
    case "inline":
      return (token.children ?? []).map(wordsOf).join("");
    case "softbreak":
    case "hardbreak":
      return " ";
    case "footnote_ref":
      return "";
    default:
      return token.content;
  }
}
