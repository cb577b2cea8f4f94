import { expect, test } from "vitest";
import { formatLogArg } from "./format-log-value.ts";

const cyclic: Record<string, unknown> = {};
cyclic.self = cyclic;

const nested = (depth: number): Error =>
  new Error(`e${depth}`, depth < 5 ? { cause: nested(depth + 1) } : undefined);

test.each([
  ["text", "[km] ready", "[km] ready"],
  ["a record", { port: 1, tags: ["a"] }, '{"port":1,"tags":["a"]}'],
  ["nothing", undefined, "undefined"],
  ["a cycle", cyclic, "[object Object]"],
  ["a value without a text", Object.create(null, { toJSON: { value: () => 1n } }), "[unprintable]"],
  [
    "an error's facts",
    Object.assign(new TypeError("no"), { status: 503, code: "E" }),
    "TypeError: no (status 503, code E)",
  ],
  ["an error's cause", new Error("no", { cause: "cable" }), "Error: no (cause: cable)"],
  [
    "a long chain of errors",
    nested(1),
    "Error: e1 (cause: Error: e2 (cause: Error: e3 (cause: Error: e4 (cause: …))))",
  ],
])("%s", (_case, value, text) => {
  expect(formatLogArg(value)).toBe(text);
});
