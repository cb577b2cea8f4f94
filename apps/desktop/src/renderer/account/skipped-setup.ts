/** Where the set-up notes the steps that were put off. They belong to whoever is signed in. */
export const SKIPPED_KEY = "zelk.setup.skipped";

/** Set once a phone was allowed: until it has opened the app, the account doesn't list it. */
export const PHONE_ADDED_KEY = "orvanta.setup.phone-added";

export function clearSkipped(): void {
  try {
    localStorage.removeItem(SKIPPED_KEY);
    localStorage.removeItem(PHONE_ADDED_KEY);
  } catch {
    // Storage that can't be written is as good as an empty one.
  }
}
