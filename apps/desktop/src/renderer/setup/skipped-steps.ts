const SKIPPED_KEY = "zelk.setup.skipped";

export function clearSkipped(): void {
  try {
    localStorage.removeItem(SKIPPED_KEY);
  } catch {
    // Without storage there is no record either.
  }
}
