import { expect, test } from "vitest";
import { highlight, highlightCommand } from "./highlight.ts";

test("colours that span lines are given to each of them", () => {
  const lines = highlight("a /* one\n   two */ b", "typescript");
  expect(lines).toEqual([
    [{ text: "a " }, { text: "/* one", tone: "comment" }],
    [{ text: "   two */", tone: "comment" }, { text: " b" }],
  ]);
});

test("a text from Windows has as many lines in colour as without", () => {
  expect(highlight("a[\r\nb]{}\r\nc", "css")).toHaveLength(3);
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
