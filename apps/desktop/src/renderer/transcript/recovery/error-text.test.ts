import { expect, test } from "vitest";
import { cardCategory, providerErrorDetail } from "./error-text.ts";

test.each([
  [undefined, "429 Too Many Requests", "rate_limit"],
  [undefined, "Rate-limit: check your billing", "quota"],
  [undefined, "OAuth session was revoked", "oauth_revoked"],
  [undefined, "OAuth is fine. The trial expired", "unknown"],
  [undefined, " No API key for openai", "missing_credential"],
  [undefined, "Cannot start run 'r1' while the prior run is active", "run_refused"],
  ["unknown", "Version 2.1 or newer is required", "client_outdated"],
  ["unknown", "fetch failed", "unknown"],
  ["quota", "Version 2.1 or newer is required", "quota"],
])("sent as %s, %j counts as %s", (sent, text, category) => {
  expect(cardCategory(sent, text)).toBe(category);
});

test.each([
  ['401 {"error":{"message":"bad\\n key"},"message":"outer"}', "bad key"],
  ['{"error":{"code":1},"message":"outer"}', "outer"],
  ['Failed {"code":1}', null],
  ["500 broken {json", "broken {json"],
  ["503", "503"],
  ["x".repeat(300), "x".repeat(240)],
])("the detail of %j is %j", (text, detail) => {
  expect(providerErrorDetail(text)).toBe(detail);
});
