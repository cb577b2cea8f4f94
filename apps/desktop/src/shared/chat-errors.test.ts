import { describe, expect, it } from "vitest";
import { closeError, parseChatRetryAfterMs } from "./chat-errors.ts";

describe("closeError", () => {
  it.each([
    [4001, "", { kind: "repair_required", retryable: false, closeCode: 4001 }],
    [4401, "", { kind: "repair_required", retryable: false, closeCode: 4401 }],
    [
      4429,
      `{"retryAfterMs":2500}`,
      { kind: "rate_limited", code: "rate_limited", retryable: true, retryAfterMs: 2500 },
    ],
    [4429, "", { kind: "rate_limited", retryAfterMs: undefined, closeCode: 4429 }],
    [
      1002,
      "unsupported_contract",
      {
        kind: "update_required",
        message: "Update Zelk: gateway chat protocol error (unsupported_contract)",
        code: "unsupported_contract",
        closeCode: 1002,
      },
    ],
  ])("ends the conversation for %i %s", (code, reason, error) => {
    expect(closeError(code, reason)).toMatchObject(error);
  });

  it.each([
    [1000, ""],
    [1002, "some other reason"],
    [1006, ""],
    [1011, "invalid_frame"],
  ])("leaves %i %s to a reconnect", (code, reason) => {
    expect(closeError(code, reason)).toBeUndefined();
  });
});

it.each([
  [`{"retryAfterMs":250,"retryAfterSeconds":9}`, 250],
  [`{"retryAfterMs":0}`, 0],
  [`{"retryAfterMs":-1,"retryAfterSeconds":3}`, 3000],
  ["retryAfterMs=1500", 1500],
  ["retryAfterSeconds: 2", 2000],
  ["RETRYAFTERSECONDS: 2", 2000],
  ["", undefined],
  ["[5]", undefined],
])("reads the wait of %s", (reason, wait) => {
  expect(parseChatRetryAfterMs(reason)).toBe(wait);
});
