import { useCallback } from "react";
import { AccountGate } from "../account/sign-in/account-gate.tsx";
import { track } from "../lib/usage.ts";
import { Notice } from "../ui/notice.tsx";
import type { StepEnd } from "./setup-steps.ts";

interface AccountStepProps {
  readonly signInEnded: boolean;
  readonly onEnd: (how: StepEnd) => void;
}

export function AccountStep({ signInEnded, onEnd }: AccountStepProps) {
  const signedIn = useCallback(
    (fresh: boolean) => {
      if (fresh) track("setup_step", { step: "account", result: "ok" });
      onEnd("done");
    },
    [onEnd],
  );
  return (
    <>
      {signInEnded && (
        <Notice role="status" className="mx-auto mb-4 w-full max-w-105">
          Your sign-in ended. Sign in again to continue setup.
        </Notice>
      )}
      <AccountGate onSignedIn={signedIn} />
    </>
  );
}
