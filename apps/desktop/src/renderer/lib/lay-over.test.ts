// @vitest-environment happy-dom
import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useLayOver } from "./lay-over.ts";

const layOver = () => renderHook(useLayOver).result.current;

test.each<[string, unknown, unknown, unknown, unknown]>([
  ["another field", { a: 1, b: 1 }, { a: 2, b: 1 }, { a: 1, b: 2, c: 3 }, { a: 2, b: 2, c: 3 }],
  ["a later line", "a\nb\nc", "A\nb\nc", "a\nb\nC\nd", "A\nb\nC\nd"],
  ["an earlier line", "a\nb\nc", "a\nb\nC", "b\nc", "b\nC"],
  ["the end of a text, as we did", "a", "a\nours", "a\ntheirs", "a\ntheirs\nours"],
  ["a list, as we did", ["a", "b"], ["b"], ["a", "b", "c"], ["b", "c"]],
  ["a list that got the same from us", ["a"], ["a", "b", "c"], ["a", "b"], ["a", "b", "c"]],
  ["the same, to the same", "a", "b", "b", "b"],
  ["what we only looked at", "a", "a", "b", "b"],
])("somebody else's change of %s stays", (_, before, ours, theirs, merged) => {
  expect(layOver()(before, ours, theirs)).toEqual(merged);
});

test("what both have changed is said before it is replaced, and anew when it changes again", () => {
  const save = layOver();
  const over = (theirs: string) => () => save("a\nb", "ours\nb", theirs);
  expect(over("theirs\nb")).toThrow(
    "has changed since you opened it. Save again to replace the new text: “theirs”",
  );
  expect(over("newer\nb")).toThrow("“newer”");
  expect(over("newer\nb")()).toBe("ours\nb");
  expect(over("newer\nb")).toThrow("“newer”");
});
