/** Where the set-up notes the steps that were put off. They belong to whoever is signed in. */
export const SKIPPED_KEY = "zelk.setup.skipped";

export function clearSkipped(): void {
  try {
    localStorage.removeItem(SKIPPED_KEY);
  } catch {
    // Storage that can't be written is as good as an empty one.
  }
}
