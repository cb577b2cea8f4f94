/*
 * Checks how a numbered diff is split into kinds, gutters, coloured tokens and changed spans.
 */
import { expect, test } from "vitest";
import * as highlighter from "../code/highlight.ts";
import { diffLines } from "./diff-lines.ts";

const DIFF = `  1 /* one
-  2    two */ open(path, "r");
+  2    two */ open(path, mode);
  ...
- 40 const old = true;
+ 40 return;
No newline`;

test("a diff's lines know their number, their colours and what changed in them", () => {
  const lines = diffLines(DIFF, "typescript", highlighter);
  expect(lines.map(({ kind, gutter }) => [kind, gutter])).toEqual([
    ["context", "  1 "],
    ["removed", "-  2 "],
    ["added", "+  2 "],
    ["separator", ""],
    ["removed", "- 40 "],
    ["added", "+ 40 "],
    ["context", ""],
  ]);
  expect(lines[1]?.tokens[0]).toMatchObject({ text: "   two */", tone: "comment" });

  // A change is a start and an end within the code, without the gutter.
  const changed = lines.map(({ code, change }) => change && code.slice(...change));
  // The last two have too little in common for a change to tell anything.
  expect(changed).toEqual([undefined, '"r"', "mode", undefined, undefined, undefined, undefined]);
});
