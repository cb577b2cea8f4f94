import type { SetupFacts } from "../../shared/setup.ts";

const STEP_ORDER = ["account", "hq", "phone", "provider", "done"] as const;

/** "done" is the closing page, not a numbered step. */
export type SetupStep = (typeof STEP_ORDER)[number];

export const EMPTY_FACTS: SetupFacts = {
  signedIn: false,
  hqEnrolled: false,
  hqFolderExists: false,
  hasCredential: false,
  phonePaired: false,
  setupCompleted: false,
  otherAccountHq: false,
  isOwnerUnknown: false,
  hasTray: true,
};

/** Only the phone and the provider can be skipped. */
export type StepEnd = "done" | "skipped";

/** The steps that the user put off. */
export type SkippedSteps = ReadonlySet<SetupStep>;

export function deriveInitialStep(facts: SetupFacts, skipped: SkippedSteps): SetupStep {
  if (!facts.signedIn) return "account";
  if (!facts.hqEnrolled) return "hq";
  if (!facts.phonePaired && !facts.setupCompleted && !skipped.has("phone")) return "phone";
  if (!facts.hasCredential && !facts.setupCompleted) return "provider";
  return "done";
}

export const nextStep = (step: SetupStep): SetupStep =>
  STEP_ORDER[STEP_ORDER.indexOf(step) + 1] ?? "done";

/** The closing page counts as the last step. */
export const stepIndex = (step: SetupStep): number =>
  Math.min(STEP_ORDER.indexOf(step) + 1, STEP_ORDER.length - 1);

export const isBefore = (step: SetupStep, other: SetupStep): boolean =>
  STEP_ORDER.indexOf(step) < STEP_ORDER.indexOf(other);

/** These steps talk to the HQ, so it has to run. */
export const needsRunningHq = (step: SetupStep): boolean => isBefore("hq", step);
