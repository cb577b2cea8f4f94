import { expect, test } from "vitest";
import { parseTestLabel, testLabelArgs, testLabelFromArgv } from "./test-label.ts";

test.each([
  [undefined, null],
  ["\u0007\u200b ", null],
  ["  sign-in\n\ttwice ", "sign-in twice"],
  ["x".repeat(60), "x".repeat(40)],
])("the label of %j", (text, label) => {
  expect(parseTestLabel(text)).toBe(label);
  expect(testLabelFromArgv(["--other", ...testLabelArgs(label)])).toBe(label);
});
