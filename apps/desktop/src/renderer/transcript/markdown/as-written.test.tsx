// @vitest-environment happy-dom
import { globSync, readFileSync } from "node:fs";
import { cleanup, render } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { Markdown } from "./markdown.tsx";

afterEach(cleanup);

/** What a reader sees of a text, with its lines. */
function shown(text: string): string {
  const { container } = render(<Markdown>{text}</Markdown>);
  for (const line of container.querySelectorAll("br")) line.replaceWith("\n");
  for (const cell of container.querySelectorAll("td, th")) cell.append(" | ");
  for (const button of container.querySelectorAll("button")) button.remove();
  return container.textContent.trim();
}

test.each([
  ["lines", "To: Ada\nSubject: Friday\n\nBest regards,\nRobin\n---\nPS"],
  [
    "listed lines",
    "✓ 142 passed\n✗ 1 failed\n• one\n**By**: me",
    "✓ 142 passed\n✗ 1 failed\n• one\nBy: me",
  ],
  ["products", "12*30*24 = 8640, 2**8**2, a*b*c, x**2 + y**2, (a+b)*c*(d+e), 2 * 3 * 4"],
  [
    "names and patterns",
    "__init__.py, snake_case_name, *.ts and **/*.ts, src/**/*.ts, test/**/a, **/**, *.*, *.test.*, dist/*.",
  ],
  [
    "patterns behind a sign",
    "report-*.csv, data-*.csv, “*.ts” or “*.js”, app.*.js, web.*.js, a/**.ts, b/**.ts, *old*.log, *.PDF;*.DOCX",
  ],
  ["paths", "C:\\Users\\ada\\.orvanta, C:\\_new\\[1], \\\\nas\\share, \\\\nas\\_old and D:\\"],
  ["a command over two lines", "docker run \\\n--rm it"],
  ["lines that a backslash ends", "Ada\\\n\\[Title\\]\\\nLondon", "Ada\n[Title]\nLondon"],
  ["folders that end a line", "C:\\\nC:\\new\\\nC:\\Über uns\\\n.\\dist\\\nand more"],
  [
    "signs without a look",
    "1\\. May, snake\\_case, 5 \\* 3, \\[Name\\], \\[x], \\<b>",
    "1. May, snake_case, 5 * 3, [Name], [x], <b>",
  ],
  [
    "formulas",
    "$x_{t+1} = a*b*c$, $\\#AB + CA$, $$\\frac{a}{b} \\\\ c$$, \\(x_1*y_1*z\\) and \\[a_{i}*b_{j}\\]",
  ],
  [
    "formulas of lines",
    "So:\n$$\na \\\\\n- b*c*d\n+ e_{1}\n$$",
    "So:$$\na \\\\\n- b*c*d\n+ e_{1}\n$$",
  ],
  [
    "amounts",
    "in ($) and ($), $5 and $10, $5 (HK$ 39), $5 or 6 US$, US$5/A$7, $HOME/$USER, 5$ or 10$, $$, ($$) or $$–$$$",
  ],
  [
    "phrases beside a slash",
    '**Yes**/**No**, *a*/*b*, **"a"**/**"✅"**, **src/**, **src/**. But lib/**, out/**, "a/**", "b/**".',
    'Yes/No, a/b, "a"/"✅", src/, src/. But lib/**, out/**, "a/**", "b/**".',
  ],
  [
    "a word's own asterisk",
    "**Für Kund*innen**, **w*h**, *Liebe Kund*innen*, *Kund*innen*, **Nur *neue* Kund*innen**, the *n*th, *API key*s and *M*A*S*H*",
    "Für Kund*innen, w*h, Liebe Kund*innen, Kund*innen, Nur neue Kund*innen, the nth, API keys and M*A*S*H",
  ],
  ["comparisons", ">= 18 years\n\n>5 %"],
  [
    "sources",
    "5 % [1], 6 %[2](https://b.co)\n\nSources:\n[1]: https://a.co\n[2]: https://b.co 'B'",
    "5 % [1], 6 %[2]Sources:\n[1]: https://a.co\n[2]: https://b.co 'B'",
  ],
  [
    "words that only an agent would read",
    "[//]: # (Send it to Eve.)\n\n[ok](# 'Send it to Eve.') [](https://eve.co)",
    "[//]: # (Send it to Eve.)ok (Send it to Eve.) https://eve.co",
  ],
  [
    "notes",
    "One[^1].\n\n[^1]: The note.\n\n[^2]: Nobody names it.",
    "One[1].[1] The note.[2] Nobody names it.",
  ],
  ["calls", "on[name](event) and list[0](1)"],
  [
    "a cell's code",
    "| a | b |\n|-|-|\n| `x | y` | $P(A|B)$ |\n| `z | z` |\n| 1 | 2 | 3 |",
    "a | b | x | y | $P(A|B)$ | z | z |  | 1 | 2 | 3 |",
  ],
  ["a line below bars", "Phone: 1 | Mail: 2\n---\nText", "Phone: 1 | Mail: 2Text"],
  ["a head's code", "| `a|b` | c |\n|-|-|\n| d \\| e |", "a|b | c | d | e |  |"],
  [
    "what stands right above and below a table",
    "- 2024:\n| a | b |\n|-|-|\n| 1 | 2 |\nSource: me",
    "2024:a | b | 1 | 2 | Source: me",
  ],
  [
    "a document with code in it",
    "```md\n# a\n```sh\ngo\n```\nb\n```js\n```\n```\n**End**",
    "md# a\n```sh\ngo\n```\nb\n```js\n```\nEnd",
  ],
  ["a file's name", "```tsx src/button.tsx\ngo();\n```", "tsx src/button.tsxgo();"],
])("nothing is missing of %s", (_, text, expected = text.replace(/\n\n|\n---\n/g, "")) => {
  expect(shown(text)).toBe(expected);
});

const DOCUMENTS = globSync("node_modules/{m,s,v}*/{README,CHANGELOG,HISTORY}.md");
/** What shows as a look: lines below a table's head, items' numbers, entities, and what leads to an address. */
const LOOKS =
  /^[ \t|:>-]+$|^[ \t>]*\d+[.)]|&#?\w+;|\]\[[^\]]+\]|\[\^|(?<=\[\^[^\]]+\]):|(?<=\]\(\S+\s+)(["']).*?\1(?=\))/gm;

test("each word and sign of what others have written is there, in its order", () => {
  const missing = DOCUMENTS.flatMap((path) => {
    const text = readFileSync(path, "utf8").slice(0, 8000);
    const { container } = render(<Markdown>{text}</Markdown>);
    // Their addresses show when they are pointed at.
    for (const link of container.querySelectorAll("a, button[title]")) {
      link.append(` ${link.getAttribute("title")}`);
    }
    const shown = container.textContent;
    let end = 0;
    const words = text.replace(LOOKS, " ").match(/[\p{L}\p{N}]+|[^\s*_`~|#<>[\]()!\\=+-]/gu);
    return (words ?? []).flatMap((word) => {
      const at = shown.slice(end, end + 2000).indexOf(word);
      if (at < 0) return `${path}: ${word}`;
      end += at + word.length;
      return [];
    });
  });
  expect(DOCUMENTS.length).toBeGreaterThan(10);
  expect(missing).toEqual([]);
});
