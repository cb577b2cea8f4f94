import { Link } from "@tanstack/react-router";
import { useEffect } from "react";
import { tellLateChange } from "../../../asking/late-changes.ts";
import { HqApprovalCard } from "../../../connection/approval-card.tsx";
import { CreationStages } from "../../../connection/creation-progress.tsx";
import { KeychainPromptPreview } from "../../../connection/keychain-explanation.tsx";
import { type HqCreate, useHqCreate } from "../../../connection/use-hq-create.ts";
import { useUndoToastStore } from "../../../lib/undo-toast-store.ts";
import { Button, buttonClass } from "../../../ui/button.tsx";
import { FailureNotice } from "../../../ui/failure-notice.tsx";
import { Reading } from "../../../ui/read-state.tsx";
import { ResetHq } from "./reset-hq.tsx";

function sayUnseenFailure(error: string): void {
  useUndoToastStore.getState().show(`Remote access could not be set up: ${error}`);
}

/** Registers an HQ that was set up without the account. */
export function HqSetup() {
  const create = useHqCreate(false, sayUnseenFailure);
  const { phase, progress, approval, failure, start } = create;

  useEffect(() => {
    if (phase === "ready") tellLateChange();
  }, [phase]);

  switch (phase) {
    case "checking":
    case "ready":
      return <Reading>Checking your account…</Reading>;
    case "creating":
      return (
        <>
          <p className="text-ink-muted">Setting up your HQ. Keep this window open.</p>
          <CreationStages progress={progress} />
          {approval && <HqApprovalCard approval={approval} />}
        </>
      );
    case "failed": {
      const retry = <Button onClick={start}>Try again</Button>;
      return (
        <>
          <FailureNotice>{failure?.sentence || "Unknown reason."}</FailureNotice>
          {failure?.kind === "idTaken" ? (
            <ResetHq>{retry}</ResetHq>
          ) : (
            <div className="flex gap-2">
              {failure?.kind === "signedOut" && (
                <Link to="/account" className={buttonClass("primary")}>
                  Sign in
                </Link>
              )}
              {retry}
            </div>
          )}
        </>
      );
    }
    case "explain":
    case "explain-reuse":
    case "has-hqs":
      return <Explanation {...create} />;
  }
}

function Explanation({ phase, gateways, itemExists, start }: HqCreate) {
  return (
    <div className="flex flex-col gap-3 text-ink-muted">
      <p>
        {phase === "has-hqs"
          ? `Your account already has ${gateways.length === 1 ? "an HQ" : "HQs"}. This Mac becomes a new HQ. Your other HQs stay on your account.`
          : "We set up the HQ on this Mac now."}
      </p>
      {itemExists && (
        <>
          <p>Your Mac can show a window like this one:</p>
          <KeychainPromptPreview />
          <p>Click Always Allow. Then your Mac does not ask again.</p>
        </>
      )}
      <Button autoFocus look="primary" className="self-start" onClick={start}>
        Set up my HQ
      </Button>
    </div>
  );
}
