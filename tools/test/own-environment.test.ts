import { homedir, userInfo } from "node:os";
import { expect, test } from "vitest";

test("tests have another home than whoever runs them", () => {
  expect(homedir()).not.toBe(userInfo().homedir);
});
