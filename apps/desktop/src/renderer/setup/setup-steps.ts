import type { SetupFacts } from "../../shared/setup.ts";

const STEP_ORDER = ["account", "hq", "phone", "provider", "done"] as const;

/** "done" is the closing page, not a numbered step. */
export type SetupStep = (typeof STEP_ORDER)[number];
export type NumberedStep = Exclude<SetupStep, "done">;

export const BAR_STEPS = ["account", "hq", "phone", "provider"] as const;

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

export interface SetupEvent {
  readonly type:
    | "signed-in"
    | "hq-ready"
    | "phone-connected"
    | "phone-skipped"
    | "provider-connected"
    | "provider-later";
}

/** The steps that the user put off. */
export type SkippedSteps = ReadonlySet<SetupStep>;

/** What an event says of an optional step. */
const STEP_OUTCOME: { readonly [Type in SetupEvent["type"]]?: readonly [SetupStep, boolean] } = {
  "phone-connected": ["phone", false],
  "phone-skipped": ["phone", true],
  "provider-connected": ["provider", false],
  "provider-later": ["provider", true],
};

export function deriveInitialStep(facts: SetupFacts, skipped: SkippedSteps): SetupStep {
  if (!facts.signedIn) return "account";
  if (!facts.hqEnrolled) return "hq";
  if (!facts.phonePaired && !facts.setupCompleted && !skipped.has("phone")) return "phone";
  if (!facts.hasCredential && !facts.setupCompleted) return "provider";
  return "done";
}

export const nextStep = (step: SetupStep): SetupStep =>
  STEP_ORDER[STEP_ORDER.indexOf(step) + 1] ?? "done";

export function skippedAfter(skipped: SkippedSteps, { type }: SetupEvent): SkippedSteps {
  const outcome = STEP_OUTCOME[type];
  if (!outcome) return skipped;
  const [step, isSkipped] = outcome;
  const others = [...skipped].filter((each) => each !== step);
  return new Set(isSkipped ? [...others, step] : others);
}

/** The closing page counts as the last step. */
export const stepIndex = (step: SetupStep): number =>
  Math.min(STEP_ORDER.indexOf(step) + 1, BAR_STEPS.length);

export const isBefore = (step: SetupStep, other: SetupStep): boolean =>
  STEP_ORDER.indexOf(step) < STEP_ORDER.indexOf(other);

/** These steps talk to the HQ, so it has to run. */
export const needsRunningHq = (step: SetupStep): boolean => isBefore("hq", step);
