import { expect, test } from "vitest";
import { isShallow, MOST_LEVELS, parseHqJson } from "./json.ts";

const nested = (levels: number) => `${'{"a":'.repeat(levels)}1${"}".repeat(levels)}`;

test("what nests too deep is kept as text, and all around it as it is", () => {
  expect(parseHqJson(nested(32))).toEqual(JSON.parse(nested(32)));
  const told = parseHqJson(`{"calls":[{"deep":${nested(3000)},"name":"a"}]}`);
  expect(told).toMatchObject({ calls: [{ name: "a" }] });
  expect(JSON.stringify(told)).toContain(JSON.stringify(nested(2971)));
});

test("what nests so deep that an older Node couldn't even write it again breaks nothing", () => {
  expect(isShallow(parseHqJson(nested(100_000)), MOST_LEVELS)).toBe(true);
});

test("of a letter's marks so many are kept as any script has", () => {
  const mark = "\u0301";
  expect(parseHqJson(`"e${mark.repeat(50_000)}te${mark}"`)).toBe(`e${mark.repeat(30)}te${mark}`);
});
