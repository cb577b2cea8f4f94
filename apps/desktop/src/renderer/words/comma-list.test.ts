import { expect, test } from "vitest";
import { commaList } from "./comma-list.ts";

test("a list is read as any keyboard types it", () => {
  expect(commaList("1, 2,, 1 ,３４，５、٦،۷")).toEqual(["1", "2", "34", "5", "6", "7"]);
});
