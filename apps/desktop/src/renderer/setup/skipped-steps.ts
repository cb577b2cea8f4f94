import type { SetupFacts } from "../../shared/setup.ts";
import { PHONE_ADDED_KEY, SKIPPED_KEY } from "../account/user-memory.ts";
import { api } from "../lib/api.ts";
import { readStored, writeStored } from "../lib/page-storage.ts";
import type { SetupStep, SkippedSteps } from "./setup-steps.ts";

const SKIPPABLE = ["phone", "provider"] as const;

export function readSkipped(): SkippedSteps {
  const saved = readStored(SKIPPED_KEY);
  return new Set(Array.isArray(saved) ? saved.filter((step) => SKIPPABLE.includes(step)) : []);
}

/** With the phone that was allowed here, although the account may not list it yet. */
export async function readFacts(options?: { afterHq: boolean }): Promise<SetupFacts> {
  const facts = await api.setupFacts(options);
  return { ...facts, phonePaired: facts.phonePaired || readStored(PHONE_ADDED_KEY) === true };
}

export const notePhoneAdded = (): void => writeStored(PHONE_ADDED_KEY, true);

/** It was allowed while this computer had another HQ, which a reset has replaced. */
export const forgetPhoneAdded = (): void => writeStored(PHONE_ADDED_KEY, undefined);

/** There is nothing to remember once the set-up is through. */
export function saveSkipped(skipped: SkippedSteps, step: SetupStep | null): void {
  writeStored(SKIPPED_KEY, step === "done" || skipped.size === 0 ? undefined : [...skipped]);
}
