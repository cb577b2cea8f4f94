import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import { useStore } from "zustand";
import type { GatewayConnectionStatus } from "../../shared/hq.ts";
import { useAccountAuth } from "../account/use-account-auth.ts";
import { Waiting } from "../ui/screen.tsx";
import { AccountStep } from "./account-step.tsx";
import { ConnectionScreen } from "./connection-screen.tsx";
import { DoneStep } from "./done-step.tsx";
import { HqStep } from "./hq/hq-step.tsx";
import { StartHqStep } from "./hq/start-hq-step.tsx";
import { PhoneStep } from "./phone/phone-step.tsx";
import { ProviderStep } from "./provider-step.tsx";
import type { StepEnd } from "./setup-steps.ts";
import { createWizard, type Wizard, type WizardState } from "./wizard.ts";
import { WizardShell } from "./wizard-shell.tsx";

/** The first steps with orvanta. It ends with the path to open next. */
export function SetupWizard({ onComplete }: { onComplete: (path?: string) => void }) {
  const [wizard] = useState(createWizard);
  const state = useSteadyState(useStore(wizard.state));
  const { step, generation, facts } = state;
  const { isSignedIn, orgId } = useAccountAuth();
  const hasOrganization = useEffectEvent(() => !isSignedIn || !!orgId);
  useEffect(() => wizard.enter(hasOrganization), [wizard]);
  // The HQ of this Mac works without an account too, and the sign-in has its place beside it.
  useAccountChanges(wizard, () =>
    facts?.setupCompleted ? onComplete("/account") : wizard.signedOut(),
  );
  // Somebody else was signed in meanwhile. There is nothing to set up, and the agents are there.
  const isBack = step === "done" && facts?.setupCompleted === true && facts.hqEnrolled;
  const goOn = useEffectEvent(() => onComplete());
  useEffect(() => {
    if (isBack) goOn();
  }, [isBack]);
  const [isChoosing, setChoosing] = useState(false);
  const editConnection = () => setChoosing(true);

  const onEnd = useCallback(
    (how: StepEnd) => wizard.end(how, { step, generation }),
    [wizard, step, generation],
  );

  const connected = ({ profile }: GatewayConnectionStatus) =>
    profile.mode === "local" ? setChoosing(false) : onComplete();

  if (isChoosing) {
    return <ConnectionScreen onConnected={connected} onCancel={() => setChoosing(false)} />;
  }
  if (!step || isBack) return <Checking />;
  if (state.startTarget) {
    return (
      <WizardShell step="hq">
        <StartHqStep onStarted={wizard.hqRuns} onEditConnection={editConnection} />
      </WizardShell>
    );
  }
  return (
    <WizardShell step={step} skipped={state.skipped}>
      {step === "account" && (
        <AccountStep key={state.signInEnded} signInEnded={state.signInEnded > 0} onEnd={onEnd} />
      )}
      {step === "hq" && (
        <HqStep
          otherAccount={facts?.setupCompleted === true && facts.otherAccountHq}
          onEnd={onEnd}
          onEditConnection={editConnection}
        />
      )}
      {step === "phone" && <PhoneStep onEnd={onEnd} />}
      {step === "provider" && <ProviderStep onEnd={onEnd} />}
      {step === "done" && (
        <DoneStep
          facts={facts}
          afterHq={state.hqStarted}
          providerConnected={state.providerConnected}
          onFinish={onComplete}
        />
      )}
    </WizardShell>
  );
}

/** A short look at where to go next would make the whole window blink: the step before it stays. */
function useSteadyState(state: WizardState): WizardState {
  const [settled, setSettled] = useState(state);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(state), state.step ? 0 : SHORT_WAIT_MS);
    return () => clearTimeout(timer);
  }, [state]);
  return state.step ? state : settled;
}

const SHORT_WAIT_MS = 300;

function Checking() {
  return (
    <main className="flex h-full">
      <Waiting>Checking this Mac…</Waiting>
    </main>
  );
}

/** The account can sign out, or become another one, in the middle of the set-up. */
function useAccountChanges(wizard: Wizard, signedOut: () => void) {
  const onSignedOut = useEffectEvent(signedOut);
  const { isSignedIn, userId } = useAccountAuth();
  const wasSignedIn = useRef(false);
  const lastUser = useRef<string | null>(null);
  useEffect(() => {
    // Unknown while the SDK loads or changes to another session.
    if (isSignedIn === undefined) return;
    if (wasSignedIn.current && !isSignedIn) onSignedOut();
    wasSignedIn.current = isSignedIn;
  }, [isSignedIn]);
  useEffect(() => {
    if (!userId) return;
    // The first user may be known only after the HQ has started, and is no change.
    if (lastUser.current && lastUser.current !== userId) wizard.userChanged();
    lastUser.current = userId;
  }, [wizard, userId]);
}
