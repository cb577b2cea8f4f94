/*
 * Turns stored credential names and check results into what the provider cards and key rows
 * display. Keys are read from names such as zeta-api-key:work, and their checks are put into words
 * twice: one line for each key and one badge for all keys of a provider. Both go through the same
 * two helpers, so they agree on what counts as refused or accepted.
 */
import { type KeyCheck, providerKeyNames } from "../../providers/key-checks.ts";
import type { Tone } from "../../ui/notice.tsx";
import { localTimeZone } from "../../words/time-zones.ts";
import { whenInWords } from "../../words/times.ts";

export interface ProviderKeyEntry {
  readonly name: string;
  /** It came from a sign-in, and the HQ renews it. */
  readonly isOAuth: boolean;
}

interface Verdict {
  readonly text: string;
  readonly tone: Tone;
  readonly title?: string;
}

/**
 * A key called home is a sign-in only if the list also holds openai-oauth-refresh:home, with the
 * same provider and the same name.
 */
export const keysOf = (credentials: readonly string[], provider: string): ProviderKeyEntry[] =>
  providerKeyNames(credentials, provider).map((name) => ({
    name,
    isOAuth: credentials.includes(`${provider}-oauth-refresh:${name}`),
  }));

/**
 * The provider is part of the slot, so keys called work at two providers stay apart.
 */
export const checkSlot = (provider: string, name: string): string => `${provider}:${name}`;

/** A name for one more key, under which it replaces none. */
export function suggestLabel(keys: readonly Pick<ProviderKeyEntry, "name">[]): string {
  // Ends by itself, as a finite list can't hold every number. With default, default-2 and
  // default-4 taken, it returns default-3.
  for (let number = 1; ; number += 1) {
    const label = number === 1 ? "default" : `default-${number}`;
    if (!keys.some(({ name }) => name === label)) return label;
  }
}

/** What can be said of all the keys of one provider together. */
export function providerBadge(checks: readonly (KeyCheck | undefined)[], keyless = false): Verdict {
  if (checks.length === 0) return { text: keyless ? "No key needed" : "No key", tone: "neutral" };
  // Comes before the other verdicts: one refused key needs action even while others are accepted
  // or still being checked.
  if (checks.some(isRefused)) {
    return {
      text: "Key not accepted",
      tone: "bad",
      title: "The provider did not accept a saved key. Update or remove it.",
    };
  }
  // Null stands for a key that is unchecked, being checked, or accepted at an unknown time. A
  // single null rules out the accepted badge.
  const times = checks.map(acceptedAt);
  if (times.every((time) => time !== null)) {
    // Needs no starting value, because the empty list has already returned above. Of 09:05 and
    // 10:40 on the same day, 10:40 is kept.
    const latest = times.reduce((one, other) =>
      Date.parse(other) > Date.parse(one) ? other : one,
    );
    return {
      text: `Key accepted · checked ${checkedWhen(latest)}`,
      tone: "good",
      title: "The provider accepted every saved key. This does not prove access to each model.",
    };
  }
  return {
    text: "Key added, not checked",
    tone: "neutral",
    title: "orvanta has not checked this key with the provider yet.",
  };
}

export function keyCheckLine(check: KeyCheck): Verdict {
  if (check === "checking") return { text: "Checking…", tone: "neutral" };
  if (isRefused(check)) return { text: "Not accepted", tone: "bad" };
  // An accepted result without a time gives null here and so reads "Not checked", in line with the
  // badge.
  const time = acceptedAt(check);
  return time
    ? { text: `Accepted · checked ${checkedWhen(time)}`, tone: "good" }
    : { text: "Not checked", tone: "neutral" };
}

/** The HQ keeps what came of a check, which may be months ago. */
const checkedWhen = (time: string): string => whenInWords(time, Date.now(), localTimeZone());

/**
 * Undefined, for a check that isn't known, passes the first test and then fails the second, so it
 * doesn't count as refused.
 */
const isRefused = (check: KeyCheck | undefined): boolean =>
  check !== "checking" && check?.result === "not_accepted";

const acceptedAt = (check: KeyCheck | undefined): string | null =>
  check !== "checking" && check?.result === "accepted" ? check.checkedAt : null;
