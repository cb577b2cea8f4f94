import { expect, test } from "vitest";
import { dotted } from "./dotted.ts";

test("a name that is read from the right doesn't take the next part's number along", () => {
  expect(dotted("שרה", null, "5 min ago")).toBe("\u200Eשרה\u200E · 5 min ago");
  expect(dotted("Ada", false, "5 min ago")).toBe("Ada · 5 min ago");
});
