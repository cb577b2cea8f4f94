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
  JSON.stringify(blocks, (key, value) => (key === "map" ? undefined : value));

test.each([
  ["all kinds of blocks", TEXT],
  [
    "lone carriage returns",
    "```\n10%\r50%\r100%\n```\n\nOne.\n\nTwo.\r\n\r\nThree.\n\nFour.\n\nEnd.",
  ],
  ["a list that is spaced out late", "- a\n- b\n- c\n- d\n\n- e\n- f\n- g\n- h\n- i\n\nEnd."],
  ["what only begins like an item", "7. a\n8. b\n9. c\n10. d\n\n11.5 is no item.\n\nEnd."],
  [
    "items with much in them",
    "- a\n- [x] b\n  - c\n  - d\n- ```\n  e\n  ```\n- f\ng\n- h\n* i\n* j",
  ],
  [
    "a long table",
    "Rows:\n| a | b |\n|:-|-:|\n| 1 | **2** |\n| 3 |\n4 | `5` | 6\n| 7 | 8 |\n# End",
  ],
  ["long code", " ~~~~ts\n a\n\n  b\r\n~~~\n- c\n\td\n~~~~\nAfter.\n```\n1\n2\n3\n4\n"],
  ["lines of a formula that begin like items", "So:\n$$\na\n+ b\n- c\n* d\n1. e\n$$\n\nEnd."],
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

test("a footnote stands there once, also while a phrase is half written", () => {
  const { blocks } = readMarkdown("See[^1].\n\n[^1]: Note.\n\nA **half", undefined, true);
  expect(JSON.stringify(blocks).match(/"footnote_reference_open"/g)).toHaveLength(1);
});

test("only the end of a growing text is read anew", () => {
  const before = readMarkdown("# Title\n\nOne.\n\nTwo.\n\nThr", undefined, true);
  const after = readMarkdown("# Title\n\nOne.\n\nTwo.\n\nThree.", before, true);
  const kept = after.blocks.map((block, index) => block === before.blocks[index]);
  expect(kept).toEqual([true, true, false, false]);
});

test("a link named at the end of the text reaches the paragraphs above", () => {
  const before = readMarkdown("See [docs].\n\nMore.\n\nAnd more.\n\nEnd.");
  const after = readMarkdown(`${before.text}\n\n[docs]: https://example.com`, before);
  expect(JSON.stringify(after.blocks[0])).toContain("https://example.com");
});
