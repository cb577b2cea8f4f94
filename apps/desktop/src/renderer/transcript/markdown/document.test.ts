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

test.each([true, false])(
  "a text that grows (%s) reads like the whole at any length",
  (isGrowing) => {
    let grown: MarkdownDocument | undefined;
    for (let length = 1; length <= TEXT.length; length += 1) {
      const text = TEXT.slice(0, length);
      grown = readMarkdown(text, grown, isGrowing);
      expect(content(grown), text).toEqual(content(readMarkdown(text, undefined, isGrowing)));
    }
  },
);

test("only the end of a growing text is read anew", () => {
  const before = readMarkdown("# Title\n\nOne.\n\nTwo.\n\nThr");
  const after = readMarkdown("# Title\n\nOne.\n\nTwo.\n\nThree.", before);
  const kept = after.blocks.map((block, index) => block === before.blocks[index]);
  expect(kept).toEqual([true, true, true, false]);
});

test("a link named at the end of the text reaches the paragraphs above", () => {
  const before = readMarkdown("See [docs].\n\nMore.\n\nAnd more.\n\nEnd.");
  const after = readMarkdown(`${before.text}\n\n[docs]: https://example.com`, before);
  expect(JSON.stringify(after.blocks[0])).toContain("https://example.com");
  expect(after.blocks[1]).toBe(before.blocks[1]);
});
