import { expect, test } from "vitest";
import { type MarkdownDocument, readMarkdown } from "./document.ts";

const TEXT = `# Title

First paragraph
goes on

Items:
- a
- b

  still b

1. x
2. y

| a | b |
|--|--|
| 1 | 2 |

\`\`\`ts
const a = 1;

const b = 2;
\`\`\`

Setext heading
---

> a quote
> of two lines

<div>
**bold**
</div>

    indented code

See [docs] and a note[^1].

[docs]: https://example.com
[^1]: The note.
`;

/** All but the line numbers, which count from wherever reading began. */
const content = ({ blocks }: MarkdownDocument) =>
  blocks.map(({ tokens }) => tokens.map((token) => ({ ...token, map: null })));

test.each([
  ["all kinds of blocks", TEXT],
  [
    "lone carriage returns",
    "```\n10%\r50%\r100%\n```\n\nOne.\n\nTwo.\r\n\r\nThree.\n\nFour.\n\nEnd.",
  ],
  ["what only begins like a definition", "As [1] shows.\n\nMore.\n\n[1]: Smith and others"],
])("a text with %s reads like the whole while it grows, and at its end", (_, whole) => {
  let grown: MarkdownDocument | undefined;
  for (let length = 1; length <= whole.length; length += 1) {
    const text = whole.slice(0, length);
    grown = readMarkdown(text, grown, true);
    expect(content(grown), text).toEqual(content(readMarkdown(text, undefined, true)));
  }
  expect(content(readMarkdown(whole, grown))).toEqual(content(readMarkdown(whole)));
});

test("only the end of a growing text is read anew", () => {
  const before = readMarkdown("# Title\n\nOne.\n\nTwo.\n\nThr", undefined, true);
  const after = readMarkdown("# Title\n\nOne.\n\nTwo.\n\nThree.", before, true);
  const kept = after.blocks.map((block, index) => block === before.blocks[index]);
  expect(kept).toEqual([true, true, true, false]);
});

test("a link named at the end of the text reaches the paragraphs above", () => {
  const before = readMarkdown("See [docs].\n\nMore.\n\nAnd more.\n\nEnd.");
  const after = readMarkdown(`${before.text}\n\n[docs]: https://example.com`, before);
  expect(JSON.stringify(after.blocks[0])).toContain("https://example.com");
  expect(after.blocks[1]).toBe(before.blocks[1]);
});
