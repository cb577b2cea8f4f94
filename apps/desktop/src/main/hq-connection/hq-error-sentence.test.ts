import { expect, test } from "vitest";
import { hqErrorSentence } from "./hq-error-sentence.ts";
import { GatewayHttpError } from "./management-errors.ts";

const OFFLINE = "HQ is not reachable. Check that HQ runs, then try again.";

const refused = (status: number, error?: string) =>
  new GatewayHttpError(
    status,
    "agents",
    "",
    error === undefined ? undefined : { code: "invalid", error, retryable: false },
  );

test.each([
  [refused(400, " Choose a model. "), "Choose a model."],
  [refused(404, "  "), "HQ refused the request (404)."],
  [refused(503), "HQ could not do this now. Try again."],
  [new TypeError("fetch failed"), OFFLINE],
  [new Error("ECONNREFUSED"), "ECONNREFUSED"],
  [new Error(""), OFFLINE],
  ["thrown text", OFFLINE],
])("%s", (error, sentence) => {
  expect(hqErrorSentence(error)).toBe(sentence);
});
