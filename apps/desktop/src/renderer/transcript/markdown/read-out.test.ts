// @vitest-environment happy-dom
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { type MarkdownDocument, readMarkdown } from "./document.ts";
import { type ReadOut, useReadOut } from "./read-out.ts";

/** What is heard of a text that comes in these pieces, all in all. */
function heardOf(pieces: readonly string[], readOut: ReadOut = "all"): string {
  vi.useFakeTimers();
  const heard: string[] = [];
  document.ariaNotify = (text) => heard.push(text);
  let read: MarkdownDocument | undefined;
  const { rerender } = renderHook(
    ({ text, isGrowing }) => {
      read = readMarkdown(text, read, isGrowing);
      useReadOut(read, isGrowing, readOut);
    },
    { initialProps: { text: pieces[0] ?? "", isGrowing: pieces.length > 1 } },
  );
  pieces.forEach((_, at) => {
    rerender({ text: pieces.slice(0, at + 1).join(""), isGrowing: at < pieces.length - 1 });
  });
  vi.runAllTimers();
  vi.useRealTimers();
  return heard.join("\n");
}

test.each([
  [
    "# A trip\n\nTake **two** [trains](https://a.example), not\none.",
    "A trip.\nTake two trains, not one.",
  ],
  [
    "Steps:\n\n1. Pack\n\n2. Go\n   - early\n\nThen rest",
    "Steps:\n1. Pack. 2. Go. early.\nThen rest.",
  ],
  ["- [x] Tickets\n- [ ] Sun cream!", "Done: Tickets. To do: Sun cream!"],
  ["| a | b |\n|-|-|\n| 1 | 2 |\n| 3 | 4 |\n\nSo:", "Table with 2 columns and 2 rows.\nSo:"],
  [
    "```ts\nlet a = 1;\n\nlet b;\n```\n\n```html\n<p>\n```\n\n```\nx\n```",
    "Code, 3 lines, in typescript.\nCode, 1 line, in html.\nCode, 1 line.",
  ],
  [
    "> Open:\n> #12\n\nOpen:\n#12 too\n\n---\n\n![A map](a.png)",
    "Open: #12.\nOpen: #12 too.\nA map.",
  ],
])("%j is read out once, however it comes", (text, words) => {
  expect(heardOf([text])).toBe(words);
  expect(heardOf([...text])).toBe(words);
  expect(heardOf(text.split(/(?<=\s)/))).toBe(words);
});

test("whoever comes to a text in its middle hears it from the paragraph that is being written", () => {
  const pieces = ["One.\n\nTwo.\n\nThr", "ee.", "\n\nFour."];
  expect(heardOf(pieces, "rest")).toBe("Three.\nFour.");
  expect(heardOf(["One.\n\nTwo."], "rest")).toBe("");
});
