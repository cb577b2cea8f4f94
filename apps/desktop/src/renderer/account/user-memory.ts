import { writeStored } from "../lib/page-storage.ts";

/** Where the set-up notes the steps that were put off. They belong to the current user. */
export const SKIPPED_KEY = "zelk.setup.skipped";

/** Set once a phone was allowed: until it has opened the app, the account doesn't list it. */
export const PHONE_ADDED_KEY = "orvanta.setup.phone-added";

/** The user whose HQ this was found to be. The next start then needs no answer of the account's service. */
export const HQ_OWNER_KEY = "orvanta.hq-owner";

/** All of it belongs to the user who has signed out. */
export function forgetUser(): void {
  writeStored(SKIPPED_KEY, undefined);
  writeStored(PHONE_ADDED_KEY, undefined);
  writeStored(HQ_OWNER_KEY, undefined);
}
