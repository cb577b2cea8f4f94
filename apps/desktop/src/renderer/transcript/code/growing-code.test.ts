import { expect, test } from "vitest";
import { type GrowingCode, highlightGrowing } from "./growing-code.ts";
import { highlight } from "./highlight.ts";

test("colours that span lines are given to each of them", () => {
  const lines = highlight("a /* one\n   two */ b", "typescript");
  expect(lines).toEqual([
    [{ text: "a " }, { text: "/* one", tone: "comment" }],
    [{ text: "   two */", tone: "comment" }, { text: " b" }],
  ]);
});

test("code that grows is coloured like the whole, and its upper lines are left alone", () => {
  const code = Array.from(
    { length: 60 },
    (_, n) => `/** Number\n * ${n}. */\nexport const value${n} = \`\${compute(${n})}\`;\n`,
  ).join("\n");
  let grown: GrowingCode | undefined;
  let before: GrowingCode | undefined;
  for (let length = 0; length <= code.length; length += 37) {
    before = grown;
    grown = highlightGrowing(code.slice(0, length), "ts", grown);
    expect(grown.lines).toEqual(highlight(grown.code, "ts"));
  }
  expect(grown?.settled.length).toBeGreaterThan(100);
  expect(grown?.lines?.[100]).toBe(before?.lines?.[100]);
});

test("nothing is settled in the middle of a long string", () => {
  const code = `text = """\n${"A line of prose\n\n".repeat(200)}"""\n\ndef after():\n    return 1\n`;
  let grown: GrowingCode | undefined;
  for (let length = 0; length < code.length + 53; length += 53) {
    grown = highlightGrowing(code.slice(0, length), "python", grown);
  }
  expect(grown?.lines).toEqual(highlight(code, "python"));
});
