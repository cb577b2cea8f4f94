import { RefreshCw } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { create } from "zustand";
import type { HqVersionContext, HqVersionStatus } from "../../../../shared/hq.ts";
import { ipcErrorMessage } from "../../../asking/ipc-error.ts";
import { bringIntoView } from "../../../hands/bring-into-view.ts";
import { useFocusAfter } from "../../../hands/use-focus-after.ts";
import { api } from "../../../lib/bridge.ts";
import { isEqual } from "../../../lib/reuse.ts";
import { useUndoToastStore } from "../../../lib/undo-toast-store.ts";
import { Button } from "../../../ui/button.tsx";
import { ConfirmDialog } from "../../../ui/confirm-dialog.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { LinkButton } from "../../../ui/link-button.tsx";
import { Notice } from "../../../ui/notice.tsx";
import { ReadFailure } from "../../../ui/read-state.tsx";
import { CardPart } from "../../card-parts.tsx";
import type { HqPulse } from "./use-hq-pulse.ts";

const WARNINGS: Partial<Record<HqVersionStatus["relation"], string>> = {
  older: "This HQ is older than the HQ included with this Desktop app.",
  unknown: "HQ version could not be verified.",
};

interface Restart {
  /** The HQ as it was when the user agreed. */
  readonly hq: HqVersionContext | null;
  readonly state: "idle" | "running" | "done" | { readonly failure: string };
}

const NONE: Restart = { hq: null, state: "idle" };

/** Outlives the page: a restart takes a while, and the next visit must not offer a second one. */
const useRestart = create(() => NONE);
let isShown = false;

/** What an earlier visit has left goes, but not a restart that runs. */
function beginVisit() {
  isShown = true;
  if (useRestart.getState().state !== "running") useRestart.setState(NONE);
  return () => {
    isShown = false;
  };
}

async function restart(hq: HqVersionContext) {
  useRestart.setState({ hq, state: "running" });
  try {
    await api().gatewayRestart(hq.hqId);
    useRestart.setState({ state: "done" });
  } catch (error) {
    const failure = ipcErrorMessage(error);
    useRestart.setState({ state: { failure } });
    if (!isShown) useUndoToastStore.getState().show(`The HQ could not be restarted: ${failure}`);
  }
}

/** Restarts the local HQ, and never another one than the user was asked about. */
export function HqRestartControls({ pulse }: { pulse: HqPulse }) {
  const { failure: readError, reload } = pulse;
  const context = useLastTold(pulse.context);
  const { hq, state } = useRestart();
  const [confirmation, setConfirmation] = useState<HqVersionContext | null>(null);
  const button = useRef<HTMLButtonElement>(null);

  useEffect(beginVisit, []);
  const restarting = state === "running";
  // The dialog closes while the button is off, so the focus can come back only at the end.
  useFocusAfter(restarting, button);

  const mayRestart = (one: HqVersionContext | null) =>
    context?.canRestart === true && context.hqId === one?.hqId;
  if (confirmation && !mayRestart(confirmation)) setConfirmation(null);
  const hasEnded = state !== "idle" && !restarting && mayRestart(hq);
  const isAnother = context?.startedAt != null && context.startedAt !== hq?.startedAt;
  const failure = hasEnded && state !== "done" && !isAnother ? state.failure : null;
  // An HQ with a new start has begun anew, even if its restart was called a failure. If its start wasn't
  // known before, it may only have been silent for a while.
  const hasBegunAnew = state === "done" || (isAnother && hq?.startedAt != null);
  const warning = context?.canRestart && context.version && WARNINGS[context.version.relation];
  return (
    <CardPart>
      {warning && (
        <Notice tone="warn" role="status">
          <strong className="block font-semibold">{context.displayName}</strong>
          {warning} <LinkButton onClick={() => button.current?.focus()}>Restart HQ</LinkButton> to
          load the version included with this Desktop app.
          {context.version?.relation === "older" &&
            " orvanta does this by itself once you are away and all agents are idle."}
        </Notice>
      )}
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <Button
          ref={button}
          disabled={!context?.canRestart || restarting || confirmation !== null}
          onClick={() => context && setConfirmation(context)}
        >
          <RefreshCw className={restarting ? "motion-safe:animate-spin" : undefined} />
          {restarting ? "Restarting..." : "Restart HQ"}
        </Button>
        <FailureLine>{failure !== null && "Could not restart HQ. Try again."}</FailureLine>
        <span role="status" className="text-good text-small">
          {hasEnded && hasBegunAnew && "HQ restarted."}
        </span>
      </div>
      {failure && (
        <p ref={bringIntoView} className="text-ink-muted">
          {failure}
        </p>
      )}
      {context && !context.canRestart && (
        <p className="text-ink-muted">
          Restart from Desktop is only available for the selected local HQ.
        </p>
      )}
      {readError !== null && (
        <ReadFailure retryLabel="Check again" onRetry={reload}>
          Could not check HQ version. Try again.
        </ReadFailure>
      )}
      {confirmation && (
        <ConfirmDialog
          what="The HQ could not be restarted"
          title={`Restart ${confirmation.displayName || "HQ"}?`}
          description={`This will interrupt work on ${confirmation.displayName || "this HQ"} and load the HQ version included with this Desktop app. It may not be an upgrade.`}
          confirmLabel="Restart HQ"
          look="primary"
          onConfirm={() => {
            setConfirmation(null);
            return restart(confirmation);
          }}
          onClose={() => setConfirmation(null)}
        />
      )}
    </CardPart>
  );
}

/** A silent HQ doesn't tell when it began, and has verified nothing either: both stay as they were. */
function useLastTold(answer: HqVersionContext | undefined): HqVersionContext | undefined {
  const [last, setLast] = useState(answer);
  const next = answer && withLastTold(answer, last);
  if (!isEqual(next, last)) setLast(next);
  return next;
}

function withLastTold(answer: HqVersionContext, last: HqVersionContext | undefined) {
  if (!answer.canRestart || !last?.canRestart || answer.hqId !== last.hqId) return answer;
  const unverified = last.version?.relation === "unknown" ? last.version : null;
  return {
    ...answer,
    startedAt: answer.startedAt ?? last.startedAt,
    version: answer.version ?? unverified,
  };
}
