import { expect, test } from "vitest";
import { terminalText } from "./terminal-text.ts";

test.each([
  ["colours", "\u001b[1;32m✓ ok\u001b[0m  in \u001b[38;5;8m3 s\u001b[m", "✓ ok  in 3 s"],
  ["a progress line", "10%\r50%\r100%\ndone", "100%\ndone"],
  ["a shorter line over a longer one", "Loading…\rok", "okading…"],
  ["a line that is cleared first", "Loading…\r\u001b[Kok\n\u001b[2Kx", "ok\nx"],
  [
    "lines that are written anew",
    "a 1\nb 1\n\u001b[2Aa 2\u001b[K\nb 2\u001b[K\nend",
    "a 2\nb 2\nend",
  ],
  ["what is cleared behind the end of a line", "a\nlonger\u001b[A\u001b[K", "a\nlonger"],
  ["line ends of another system", "a\r\nb\r\n", "a\nb\n"],
  ["a spinner", "|\b/\b-\bDone", "Done"],
  ["a cleared screen", "old\nolder\u001b[H\u001b[2J\u001b[3Jnew", "new\n"],
  [
    "a title, a link and a hidden cursor",
    "\u001b]0;npm\u0007a\u001b[?25l \u001b]8;;http://x\u001b\\b",
    "a b",
  ],
  ["endless steps", "a\u001b[99999999Bb", `a${"\n".repeat(1000)} b`],
  [
    "many steps that would fill the memory",
    "\u001b[999B\u001b[999C".repeat(9999).concat("b"),
    `${"\n".repeat(1000)}${" ".repeat(1000)}b`,
  ],
])("%s", (_, output, shown) => {
  expect(terminalText(output)).toBe(shown);
});
