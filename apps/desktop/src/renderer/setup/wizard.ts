import { createStore } from "zustand/vanilla";
import type { SetupFacts } from "../../shared/setup.ts";
import { forgetUser } from "../account/user-memory.ts";
import { withoutMember } from "../lib/without.ts";
import {
  deriveInitialStep,
  needsRunningHq,
  nextStep,
  type SetupStep,
  type SkippedSteps,
  type StepEnd,
} from "./setup-steps.ts";
import {
  forgetPhoneAdded,
  notePhoneAdded,
  readFacts,
  readSkipped,
  saveSkipped,
} from "./skipped-steps.ts";

export interface WizardState {
  /** None while the wizard finds out where to go. */
  readonly step: SetupStep | null;
  /** The step to show once the HQ runs. */
  readonly startTarget: SetupStep | null;
  readonly facts: SetupFacts | null;
  readonly skipped: SkippedSteps;
  readonly hqStarted: boolean;
  readonly providerConnected: boolean;
  /**
   * The sign-out in the middle of the set-up after which nobody has signed in again, else 0. With it
   * the account's screens begin anew: they show nothing any more once somebody has signed in.
   */
  readonly signInEnded: number;
  /** Raised with each sign-out: what was asked or shown before it no longer counts. */
  readonly generation: number;
}

/** At launch, and right after a sign-in, the first answers may still say signed out. */
const READS_AFTER_SIGN_IN = 3;

export type Wizard = ReturnType<typeof createWizard>;

export function createWizard() {
  const state = createStore<WizardState>(() => ({
    step: null,
    startTarget: null,
    facts: null,
    skipped: readSkipped(),
    hqStarted: false,
    providerConnected: false,
    signInEnded: 0,
    generation: 0,
  }));
  const { getState: get, setState: set } = state;
  state.subscribe(({ skipped, step }, before) => {
    if (skipped !== before.skipped || step !== before.step) saveSkipped(skipped, step);
  });

  function land(target: SetupStep, facts?: SetupFacts) {
    const { hqStarted, skipped } = get();
    const startsHqFirst = needsRunningHq(target) && !hqStarted;
    set({
      ...(facts && { facts }),
      skipped: facts?.phonePaired ? withoutMember(skipped, "phone") : skipped,
      step: startsHqFirst ? "hq" : target,
      startTarget: startsHqFirst ? target : null,
    });
  }

  /** Reads the facts and lands, unless the account signed out or the wizard closed meanwhile. */
  async function landAfter(
    read: () => Promise<SetupFacts>,
    stepFor: (facts: SetupFacts) => SetupStep,
    onFailed: (error: unknown) => SetupStep,
  ) {
    const { generation } = get();
    const isCurrent = () => get().generation === generation;
    try {
      const facts = await read();
      if (isCurrent()) land(stepFor(facts), facts);
    } catch (error) {
      if (isCurrent()) land(onFailed(error));
    }
  }

  /** The sign-in is certain; only the main process may not know it yet. */
  const stepSignedIn = (facts: SetupFacts) =>
    deriveInitialStep({ ...facts, signedIn: true }, get().skipped);

  function signedIn() {
    set({ signInEnded: 0, step: null });
    landAfter(readFactsAfterSignIn, stepSignedIn, (error) => {
      console.warn("setupFacts failed after sign-in; going to the HQ step", error);
      return "hq";
    });
  }

  const invalidate = () => set({ generation: get().generation + 1 });

  return {
    state,

    /**
     * Finds the first step that still needs doing; the answer ends the wizard. A user without an
     * organisation, which a sign-up makes last, finishes signing in first.
     */
    enter(hasOrganization: () => boolean) {
      landAfter(
        () => readFacts(),
        (facts) => (hasOrganization() ? deriveInitialStep(facts, get().skipped) : "account"),
        (error) => {
          console.warn("setupFacts failed; starting at the first step", error);
          return "account";
        },
      );
      return invalidate;
    },

    /** The step that was shown as part of `shown` has come to its end. */
    end(how: StepEnd, shown: Pick<WizardState, "step" | "generation">) {
      const { step, generation, skipped } = get();
      if (!step || shown.step !== step || shown.generation !== generation) return;
      if (step === "account") return signedIn();
      if (step === "hq") forgetPhoneAdded();
      if (step === "phone" && how === "done") notePhoneAdded();
      set({
        ...(step === "hq" && { hqStarted: true }),
        ...(step === "provider" && how === "done" && { providerConnected: true }),
        skipped: how === "skipped" ? new Set([...skipped, step]) : withoutMember(skipped, step),
        step: nextStep(step),
      });
    },

    hqRuns() {
      const target = get().startTarget ?? "hq";
      set({ hqStarted: true, step: null, startTarget: null });
      landAfter(
        () => readFacts({ afterHq: true }),
        (facts) => {
          const step = stepSignedIn(facts);
          return needsRunningHq(step) ? step : target;
        },
        () => target,
      );
    },

    signedOut() {
      invalidate();
      forgetUser();
      const { step, signInEnded, generation } = get();
      set({
        skipped: new Set(),
        startTarget: null,
        step: "account",
        // On the account's step an abandoned sign-in may open a session and end it: no news to the user.
        signInEnded: step === "account" ? signInEnded : generation,
      });
    },

    /** Another user's HQ isn't the one that was started. */
    userChanged: () => set({ hqStarted: false }),
  };
}

async function readFactsAfterSignIn(): Promise<SetupFacts> {
  for (let read = 1; ; read += 1) {
    const facts = await readFacts();
    if (facts.signedIn || read === READS_AFTER_SIGN_IN) return facts;
  }
}
