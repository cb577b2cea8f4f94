import { expect, test } from "vitest";
import { createLatest } from "./latest.ts";

test("an answer is shown unless a newer one was, or something has changed since it was asked for", () => {
  const latest = createLatest();
  const [first, second, third] = [latest.begin(), latest.begin(), latest.begin()];
  expect([second.isNews(), first.isNews(), third.isNews()]).toEqual([true, false, true]);
  expect([second.isLast(), third.isLast()]).toEqual([false, true]);

  const early = latest.begin();
  latest.outdate();
  expect(early.isNews()).toBe(false);
  expect(latest.begin().isNews()).toBe(true);
});
