import type { MarkdownIt, StateBlock } from "markdown-it";

type BlockParser = MarkdownIt["block"];
export type BlockRule = Parameters<BlockParser["ruler"]["at"]>[1];

/** Puts another rule in the place of one of the parser's, on which it builds. */
export function refineRule(
  { ruler }: BlockParser,
  name: string,
  refined: (rule: BlockRule) => BlockRule,
): void {
  const known = ruler.__rules__.find((rule) => rule.name === name);
  if (!known) throw new Error(`The parser has no rule "${name}"`);
  ruler.at(name, refined(known.fn), { alt: known.alt });
}

export const textOfLine = ({ src, bMarks, tShift, eMarks }: StateBlock, line: number): string =>
  src.slice((bMarks[line] ?? 0) + (tShift[line] ?? 0), eMarks[line] ?? 0);
