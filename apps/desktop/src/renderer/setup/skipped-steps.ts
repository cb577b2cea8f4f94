import { parseJson } from "../../shared/json.ts";
import { PHONE_ADDED_KEY, SKIPPED_KEY } from "../account/skipped-setup.ts";
import type { SetupStep, SkippedSteps } from "./setup-steps.ts";

const SKIPPABLE = ["phone", "provider"] as const;

/** Storage that can't be read or written is as good as an empty one. */
export function readSkipped(): SkippedSteps {
  try {
    const saved = parseJson(localStorage.getItem(SKIPPED_KEY) ?? "");
    return new Set(
      Array.isArray(saved) ? saved.filter((step) => SKIPPABLE.includes(step)) : undefined,
    );
  } catch {
    return new Set();
  }
}

export function wasPhoneAdded(): boolean {
  try {
    return localStorage.getItem(PHONE_ADDED_KEY) !== null;
  } catch {
    return false;
  }
}

export function notePhoneAdded(): void {
  try {
    localStorage.setItem(PHONE_ADDED_KEY, "true");
  } catch {}
}

/** There is nothing to remember once the set-up is through. */
export function saveSkipped(skipped: SkippedSteps, step: SetupStep | null): void {
  try {
    if (step === "done" || skipped.size === 0) localStorage.removeItem(SKIPPED_KEY);
    else localStorage.setItem(SKIPPED_KEY, JSON.stringify([...skipped]));
  } catch {}
}
