import { expect, it } from "vitest";
import { hqErrorSentence } from "./hq-error-sentence.ts";
import { GatewayHttpError } from "./management-errors.ts";

const OFFLINE = "HQ is not reachable. Check that HQ runs, then try again.";
const answered = (status: number, error?: string) =>
  new GatewayHttpError(
    status,
    "getGoal",
    "",
    error === undefined ? undefined : { code: "invalid", error, retryable: false },
  );

it.each([
  [answered(409, " It rests. "), "It rests."],
  [answered(409, "  "), "HQ refused the request (409)."],
  [answered(404), "HQ refused the request (404)."],
  [answered(503), "HQ could not do this now. Try again."],
  [new TypeError("Fetch Failed"), OFFLINE],
  [new TypeError("x is not a function"), "x is not a function"],
  [new Error("connect ECONNREFUSED"), "connect ECONNREFUSED"],
  [new Error(""), OFFLINE],
  ["thrown text", OFFLINE],
])("says for %s: %s", (error, sentence) => {
  expect(hqErrorSentence(error)).toBe(sentence);
});
