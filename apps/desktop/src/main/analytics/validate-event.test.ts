/*
 * Checks which reason validateEvent gives when it refuses an event, and that a sound event comes
 * back cleaned up.
 */
import { expect, test } from "vitest";
import { validateEvent } from "./validate-event.ts";

/**
 * Later keys win, so a row can replace a valid default such as error_type.
 */
const error = (more: object) => ({
  event: "app_error",
  properties: { kind: "crash", surface: "hq", error_type: "a.b:C", ...more },
});

// Plain objects inherit constructor and toString, so those rows fail if names are looked up
// without regard to inheritance.
test.each([
  [null, "unknown_event"],
  [{ event: "constructor" }, "unknown_event"],
  [{ event: "signed_in", properties: [] }, "invalid_value"],
  [{ event: "signed_in", properties: { toString: 1 } }, "unknown_property"],
  [{ event: "screen_viewed", properties: { screen: "My chat" } }, "invalid_value"],
  [{ event: "message_sent", properties: { attachment_count: 101 } }, "invalid_value"],
  [{ event: "message_sent", properties: { attachment_count: 2.5 } }, "invalid_value"],
  [{ event: "app_error", properties: { kind: "crash" } }, "missing_property"],
  [error({ error_type: "1st" }), "invalid_value"],
  [error({ message: "x".repeat(4097) }), "invalid_value"],
  [{ event: "signed_in", timestamp: "2026-01-01T00:00:00+01:00" }, "invalid_timestamp"],
])("%#: is refused", (raw, reason) => {
  expect(validateEvent(raw)).toEqual({ ok: false, reason });
});

test("a sound event passes with its message scrubbed and its frames sifted", () => {
  const timestamp = "2026-01-01T00:00:00.5Z";
  // The empty frame is dropped without the event being refused, and the timestamp comes back
  // unchanged.
  expect(validateEvent({ ...error({ message: "a@b.com", frames: [{}] }), timestamp })).toEqual({
    ok: true,
    event: { ...error({ message: "<email>", frames: [] }), timestamp },
  });
});
