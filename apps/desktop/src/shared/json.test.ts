import { expect, test } from "vitest";
import { parseShallow } from "./json.ts";

const nested = (levels: number) => `${'{"a":'.repeat(levels)}1${"}".repeat(levels)}`;

test("what nests too deep is kept as text, and all around it as it is", () => {
  expect(parseShallow(nested(32))).toEqual(JSON.parse(nested(32)));
  const told = parseShallow(`{"calls":[{"deep":${nested(3000)},"name":"a"}]}`);
  expect(told).toMatchObject({ calls: [{ name: "a" }] });
  expect(JSON.stringify(told)).toContain(JSON.stringify(nested(2971)));
});

test("what nests so deep that it can't even be written again leaves a sign", () => {
  expect(JSON.stringify(parseShallow(nested(100_000)))).toContain('"…"');
});
