import { expect, test } from "vitest";
import { type GrowingCode, highlightGrowing } from "./growing-code.ts";
import { highlight, highlightCommand } from "./highlight.ts";

test("colours that span lines are given to each of them", () => {
  const lines = highlight("a /* one\n   two */ b", "typescript");
  expect(lines).toEqual([
    [{ text: "a " }, { text: "/* one", tone: "comment" }],
    [{ text: "   two */", tone: "comment" }, { text: " b" }],
  ]);
});

test("a word of 100,000 letters stays plain, and holds nothing up", () => {
  const word = "aB3".repeat(33_000);
  const lines = highlight(`const a = 1;\n${word}\nconst b = 2;`, "typescript");
  const keyword = { text: "const", tone: "keyword" };
  expect(lines).toEqual([expect.arrayContaining([keyword]), [{ text: word }], expect.any(Array)]);
  expect(lines?.[2]).toContainEqual(keyword);
});

test("code that nests too deep for its colours stays plain", () => {
  expect(highlight("`${\n".repeat(20_000), "typescript")).toBeNull();
});

test("a command of several lines keeps its line breaks", () => {
  const command = "cd app\nnpm test\n\necho 'a\nb'";
  expect(highlightCommand(command).reduce((text, token) => text + token.text, "")).toBe(command);
});

const grow = (code: string, language: string | undefined, before?: GrowingCode) =>
  highlightGrowing(highlight, { code, language, isGrowing: true }, before);

const numbered = (count: number, line: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => line(n)).join("\n");

test.each([
  ["ts", numbered(60, (n) => `/** Number\n * ${n}. */\nexport const a${n} = \`\${f(${n})}\`;\n`)],
  ["ts", `class A {\n${numbered(60, (n) => `  // ${n}\n  f${n}() {\n    return "${n}";\n  }`)}\n}`],
  ["json", `[\n${numbered(60, (n) => `  {\n    "id": ${n},\n    "on": true\n  },`)}\n]`],
  ["python", numbered(60, (n) => `def f${n}(a):\n    """Says\n    ${n}."""\n    return a\n`)],
])("%s that grows is coloured like the whole, and only its last lines anew", (language, code) => {
  let grown: GrowingCode | undefined;
  for (let length = 0; length <= code.length; length += 17) {
    const before = grown;
    grown = grow(code.slice(0, length), language, before);
    expect(grown.lines).toEqual(highlight(grown.code, language));
    expect(grown.lines.length - grown.settled).toBeLessThan(20);
    if (before?.settled) expect(grown.lines[0]).toBe(before.lines[0]);
  }
});

test("nothing is settled in the middle of a long string", () => {
  const code = `text = """\n${"A line of prose\n\n".repeat(200)}"""\n\ndef after():\n    return 1\n`;
  let grown: GrowingCode | undefined;
  for (let length = 0; length < code.length + 53; length += 53) {
    grown = grow(code.slice(0, length), "python", grown);
  }
  expect(grown?.lines).toEqual(highlight(code, "python"));
});
