/*
 * Checks the answers of `reduceGrowing` and, by logging each entry it reads, how little it reads
 * again.
 */
import { expect, test } from "vitest";
import { reduceGrowing } from "./growing-lists.ts";

const a = { name: "a" };
const b = { name: "b" };
const c = { name: "c" };

test("a list is read on from where it stood, and again where it has changed", () => {
  const read: string[] = [];
  const namesIn = reduceGrowing<{ name: string }, string>((names, { name }) => {
    read.push(name);
    return names + name;
  }, "");
  const lists = [[], [a, b], [a, b, c], [a, c, c], [a, b]];
  expect(lists.map(namesIn)).toEqual(["", "ab", "abc", "acc", "ab"]);
  // "ab", then just "c"; "acc" and "ab" are read whole, as neither continues the list before it.
  expect(read.join("")).toBe("abcaccab");
});
