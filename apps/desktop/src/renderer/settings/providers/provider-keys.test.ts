/*
 * Checks the pure functions behind the provider cards: the summary badge, the proposed key name
 * and the reading of stored credential names. The clock stands still at LATE, so the wording of
 * times doesn't depend on when the tests run.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { KeyCheck } from "../../providers/key-checks.ts";
import { localClock } from "../../words/times.ts";
import { keysOf, providerBadge, suggestLabel } from "./provider-keys.ts";

const [EARLY, LATE] = ["2026-01-01T09:05:00Z", "2026-01-01T10:40:00Z"];
const OLD = "2025-11-05T10:40:00Z";
// Only Date is faked; timers keep working as usual.
beforeEach(() => vi.useFakeTimers({ now: Date.parse(LATE), toFake: ["Date"] }));
afterEach(() => vi.useRealTimers());

const accepted = (checkedAt: string | null): KeyCheck => ({ result: "accepted", checkedAt });
const refused: KeyCheck = { result: "not_accepted", checkedAt: EARLY };

// Expected times are built with localClock and getDate, so the rows hold in any time zone. A
// refusal wins over the other states, and one key without a known acceptance is enough to withhold
// "accepted".
test.each<[(KeyCheck | undefined)[], string]>([
  [[], "No key"],
  [[accepted(LATE), "checking", refused], "Key not accepted"],
  [
    [accepted(EARLY), accepted(LATE), accepted(EARLY)],
    `Key accepted · checked ${localClock(LATE)}`,
  ],
  [[accepted(OLD)], `Key accepted · checked ${new Date(OLD).getDate()} Nov ${localClock(OLD)}`],
  [[accepted(EARLY), "checking"], "Key added, not checked"],
  [[accepted(EARLY), undefined], "Key added, not checked"],
  [[accepted(null)], "Key added, not checked"],
])("the badge of %j reads %j", (checks, text) => {
  expect(providerBadge(checks).text).toBe(text);
});

// The lowest free number is taken: default is free in the first row, and 3 fills the gap in the
// second.
test.each([
  [["default-2"], "default"],
  [["default", "default-2", "default-4"], "default-3"],
])("beside %j a new key is called %j", (names, label) => {
  expect(suggestLabel(names.map((name) => ({ name })))).toBe(label);
});

// Anthropic's record doesn't make work a sign-in, and local-openai's key isn't taken for one of
// openai's, though its name contains the same text.
test("a key counts as a sign-in only by its own provider's record of the same name", () => {
  const credentials = [
    "openai-api-key:work",
    "anthropic-oauth-refresh:work",
    "local-openai-api-key:other",
    "openai-api-key:home",
    "openai-oauth-refresh:home",
  ];
  expect(keysOf(credentials, "openai")).toEqual([
    { name: "work", isOAuth: false },
    { name: "home", isOAuth: true },
  ]);
});
