import { ArrowLeft } from "lucide-react";
import type { StoreLockReason, StoreRecovery } from "../../../shared/setup.ts";
import { AccountGate } from "../../account/sign-in/account-gate.tsx";
import { QuitButton, WaitingHint } from "../../connection/waiting.tsx";
import { Button } from "../../ui/button.tsx";
import { ExplainPhase, Failure, Frame, OtherAccountPhase } from "./recovery-phases.tsx";
import { RecoverySteps } from "./recovery-steps.tsx";
import { useRecovery } from "./use-recovery.ts";

const UNLOCK = {
  explain: "Sign in again to unlock orvanta on this Mac",
  action: "Sign in again",
  signIn: "Sign in to unlock orvanta on this Mac",
  working: "Unlocking orvanta on this Mac",
};

/** After an update nothing is broken, and nothing should sound like it. */
const FINISH_SETUP = {
  explain: "Sign in to finish setting up orvanta on this Mac",
  action: "Sign in",
  signIn: "Sign in to finish setting up orvanta on this Mac",
  working: "Setting up orvanta on this Mac",
};

interface SecretStoreScreenProps {
  readonly reason: StoreLockReason;
  readonly initialRecovery: StoreRecovery | undefined;
  /** Finds out what comes next. */
  readonly onRecovered: () => Promise<void>;
}

/** Fills the window while the store of the HQ's keys can't be opened. */
export function SecretStoreScreen(props: SecretStoreScreenProps) {
  return (
    <main className="relative flex h-full flex-col overflow-y-auto p-8">
      <Recovery {...props} />
    </main>
  );
}

function Recovery({ reason, initialRecovery, onRecovered }: SecretStoreScreenProps) {
  const { phase, progress, signingOut, signInAgain, recover, back } = useRecovery(
    initialRecovery,
    onRecovered,
  );
  const wording = reason === "setup_incomplete" ? FINISH_SETUP : UNLOCK;

  switch (phase.name) {
    case "explain":
      return (
        <ExplainPhase
          title={wording.explain}
          action={wording.action}
          reason={reason}
          error={phase.error}
          signingOut={signingOut}
          onSignIn={signInAgain}
        />
      );
    case "sign-in":
      return (
        <>
          <Button look="quiet" className="absolute top-4 left-4" onClick={back}>
            <ArrowLeft aria-hidden="true" />
            Back
          </Button>
          <AccountGate
            title={wording.signIn}
            // The old session may have come back with the network, and has yet to be ended.
            onSignedIn={(fresh) => (fresh ? recover() : back())}
          />
        </>
      );
    case "other-account":
      return (
        <OtherAccountPhase message={phase.message} signingOut={signingOut} onSignIn={signInAgain} />
      );
    case "working":
      return (
        <Frame title={wording.working}>
          <RecoverySteps progress={progress} failedStep={phase.failure?.step} />
          {phase.failure && <Failure message={phase.failure.message} onRetry={recover} />}
          {!phase.failure && progress?.waiting && (
            <div className="flex flex-col items-center gap-3">
              <WaitingHint />
              <QuitButton />
            </div>
          )}
        </Frame>
      );
  }
}
