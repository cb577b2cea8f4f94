import { expect, test } from "vitest";
import { splitHref } from "./split-href.ts";

test("a link becomes a navigation", () => {
  expect(splitHref("/account?step=code&step=done&id=12#top")).toEqual({
    to: "/account",
    search: { step: "done", id: "12" },
    hash: "top",
  });
  expect(splitHref("orvanta://renderer/settings", true)).toEqual({
    to: "/settings",
    replace: true,
  });
});
