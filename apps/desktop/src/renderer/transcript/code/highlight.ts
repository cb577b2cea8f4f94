import bash from "highlight.js/lib/languages/bash";
import dart from "highlight.js/lib/languages/dart";
import dockerfile from "highlight.js/lib/languages/dockerfile";
import elixir from "highlight.js/lib/languages/elixir";
import erlang from "highlight.js/lib/languages/erlang";
import haskell from "highlight.js/lib/languages/haskell";
import ocaml from "highlight.js/lib/languages/ocaml";
import scala from "highlight.js/lib/languages/scala";
import vim from "highlight.js/lib/languages/vim";
import { common, createLowlight } from "lowlight";
import type { CodeLine, CodeToken, CodeTone } from "./tokens.ts";

const highlighter = createLowlight({
  ...common,
  dart,
  dockerfile,
  elixir,
  erlang,
  haskell,
  ocaml,
  scala,
  vim,
});
/** A command's one-line summary needs no more, and is never taken for another language. */
const shell = createLowlight({ bash });

/** Above this the colours cost more than they tell. */
const MAX_LENGTH = 200_000;
/** A word of 60,000 letters holds the page up for 20 s: the time grows with the square of its length. */
const MAX_LINE_LENGTH = 2000;
/** All languages are tried on it: on four times as much, each change of a text file would take 30 ms. */
const SAMPLE_LENGTH = 500;

/** The code's lines in colour; null where it stays plain, since that fails or the language is unknown. */
export function highlight(code: string, language: string | undefined): CodeLine[] | null {
  if (!language || !highlighter.registered(language) || code.length > MAX_LENGTH) return null;
  try {
    // Some languages take the return before a line's end for a line of its own.
    return highlightBetween(code.split(/\r?\n/), language);
  } catch {
    return null; // It nests too deep.
  }
}

/** A line that is too long stays plain; those around it are coloured without it. */
function highlightBetween(lines: readonly string[], language: string): CodeLine[] {
  const long = lines.findIndex(({ length }) => length > MAX_LINE_LENGTH);
  const end = long < 0 ? lines.length : long;
  const before = lines.slice(0, end).join("\n");
  const coloured = end > 0 ? linesOf(highlighter.highlight(language, before)) : [];
  const text = lines[long];
  if (!text) return coloured;
  return [...coloured, [{ text }], ...highlightBetween(lines.slice(long + 1), language)];
}

/** The language that a piece of code looks like. */
export const guessLanguage = (code: string): string | undefined =>
  highlighter.highlightAuto(code.slice(0, SAMPLE_LENGTH)).data?.language;

/** The command as one text, with its line breaks in it. */
export const highlightCommand = (command: string): CodeLine =>
  linesOf(shell.highlight("bash", command)).flatMap((line, index) =>
    index > 0 ? [{ text: "\n" }, ...line] : line,
  );

type Highlighted = ReturnType<typeof highlighter.highlight>;
type HighlightedNode = Highlighted["children"][number];

/** Colours may span lines, as in comments and long strings: each line gets them anew. */
function linesOf(root: Highlighted): CodeLine[] {
  const lines: CodeToken[][] = [[]];
  const add = (nodes: readonly HighlightedNode[], tone: CodeTone | undefined) => {
    for (const node of nodes) {
      if (node.type === "element") add(node.children as HighlightedNode[], toneOf(node) ?? tone);
      if (node.type !== "text") continue;
      node.value.split("\n").forEach((text, index) => {
        if (index > 0) lines.push([]);
        if (text) lines.at(-1)?.push(tone ? { text, tone } : { text });
      });
    }
  };
  add(root.children, undefined);
  return lines;
}

const TONES: ReadonlyMap<string, CodeTone> = new Map(
  Object.entries({
    comment: "comment quote",
    keyword: "keyword literal selector-tag template-tag doctag",
    string: "string regexp char link code addition",
    value: "number symbol bullet variable template-variable selector-attr selector-pseudo",
    name: "title section name selector-id selector-class",
    type: "type class built_in attr attribute meta",
    removed: "deletion",
    plain: "subst",
  }).flatMap(([tone, scopes]) =>
    scopes.split(" ").map((scope) => [`hljs-${scope}`, tone as CodeTone] as const),
  ),
);

const toneOf = ({ properties }: { properties: Record<string, unknown> }): CodeTone | undefined =>
  TONES.get(String(Array.isArray(properties.className) && properties.className[0]));
