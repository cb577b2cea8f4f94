import { expect, test } from "vitest";
import { readMarkdown } from "./document.ts";

const written = (text: string, isGrowing: boolean) =>
  JSON.stringify(
    readMarkdown(text, undefined, isGrowing).blocks.map(({ tokens }) => tokens),
    (key, value) => (key === "map" ? undefined : value),
  );

test.each([
  ["**a**\n\nan **important ", "**a**\n\nan **important**"],
  ["an **", "an"],
  ["2 ** 8 is 256.", "2 ** 8 is 256."],
  ["2**8 is **big", "2**8 is **big**"],
  ["**`a`** and **`b` or", "**`a`** and **`b` or**"],
  ["call `run(**args", "call `run(**args`"],
  ["a `b**c` d", "a `b**c` d"],
  ["see [", "see"],
  ["see [the do", "see the do"],
  ["see [`a.ts", "see `a.ts`"],
  ["see [#12", "see #12"],
  ["do _not ", "do _not_"],
  ["a snake_case and __init", "a snake_case and __init__"],
  ["in /_next and C:\\_new", "in /_next and C:\\_new"],
  ["see [the docs](https://exa", "see the docs"],
  ["see [the docs](https://example.com)", "see [the docs](https://example.com)"],
  ["a [1] and ![a [shot](https://exa", "a [1] and ![a shot"],
  ["](x", "](x"],
  ["**[The docs](https://exa", "**The docs**"],
  ["an *important ", "an *important*"],
  ["*Liebe Kund*inn", "*Liebe Kund*inn*"],
  ["**Yes**/**", "**Yes**/"],
  ["**Yes**/**N", "**Yes**/**N**"],
  ["***both*", "***both***"],
  ["**open `x", "**open `x`**"],
  ["all *.ts and 2 * 3", "all *.ts and 2 * 3"],
  ["**", ""],
  ["Items:\n-", "Items:\n"],
  ["Items:\n- ", "Items:\n"],
  ["Items:\n+", "Items:\n"],
  ["1. a\n2", "1. a\n"],
  ["1. a\n2. ", "1. a\n"],
  ["- [x", ""],
  ["* **", ""],
  ["1. a\n2. **", "1. a\n2."],
  ["> Items:\n> -", "> Items:"],
  ["Rows:\n| a | b", "Rows:\n| a | b\n|-|-"],
  ["| `a|b` | c", "| `a|b` | c\n|-|-"],
  ["| a | b |\n|--", "| a | b |\n|-|-"],
  ["| a | b |\n|-|-|\n| -", "| a | b |\n|-|-|\n| -"],
  ["- Rows:\n\n  | a | b", "- Rows:\n\n  | a | b\n  |-|-"],
  ["A | b\n---", "A | b"],
  ["So:\n$$\na\n+ *b", "So:\n$$\na\n+ *b\n$$"],
  ["```\n| a\n- **b", "```\n| a\n- **b"],
])("the half-written %j reads like %j", (text, closed) => {
  expect(written(text, true)).toBe(written(closed, false));
});
