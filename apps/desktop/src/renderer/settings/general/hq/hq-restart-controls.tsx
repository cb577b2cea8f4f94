import { RefreshCw } from "lucide-react";
import { useRef, useState } from "react";
import type { HqVersionContext, HqVersionStatus } from "../../../../shared/hq.ts";
import { useWrite } from "../../../asking/use-write.ts";
import { useFocusAfter } from "../../../hands/use-focus-after.ts";
import { useUnderWay } from "../../../hq-state/use-under-way.ts";
import { api } from "../../../lib/api.ts";
import { bringIntoView } from "../../../ui/bring-into-view.ts";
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

/** Restarts the local HQ, and never another one than the user was asked about. */
export function HqRestartControls({ pulse }: { pulse: HqPulse }) {
  const { context, failure: readError, reload } = pulse;
  const relation = useVersionRelation(context);
  // A restart takes a while, and the next visit must not offer a second one.
  const [isRestarting, underWay] = useUnderWay("restart of the HQ");
  const { failure, run } = useWrite(["The HQ", "restarted"]);
  const [hasRestarted, setRestarted] = useState(false);
  const [confirmation, setConfirmation] = useState<HqVersionContext | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  // The dialog closes while the button is off, so the focus can come back only at the end.
  useFocusAfter(isRestarting, button);

  /** Not awaited by the question, which closes at once. */
  const restart = ({ hqId }: HqVersionContext): void => {
    setConfirmation(null);
    setRestarted(false);
    void underWay(async () => {
      await run(
        () => api.gatewayRestart(hqId),
        () => setRestarted(true),
      );
    });
  };
  const isStillIt = context?.canRestart === true && context.hqId === confirmation?.hqId;
  if (confirmation && !isStillIt) setConfirmation(null);
  const warning = context?.canRestart && relation && WARNINGS[relation];
  return (
    <CardPart>
      {warning && (
        <Notice tone="warn" role="status">
          <strong className="block font-semibold">{context.displayName}</strong>
          {warning} <LinkButton onClick={() => button.current?.focus()}>Restart HQ</LinkButton> to
          load the version included with this Desktop app.
          {relation === "older" &&
            " orvanta does this by itself once you are away and all agents are idle."}
        </Notice>
      )}
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <Button
          ref={button}
          disabled={!context?.canRestart || isRestarting || confirmation !== null}
          onClick={() => context && setConfirmation(context)}
        >
          <RefreshCw className={isRestarting ? "motion-safe:animate-spin" : undefined} />
          {isRestarting ? "Restarting..." : "Restart HQ"}
        </Button>
        <FailureLine>{failure !== null && "Could not restart HQ. Try again."}</FailureLine>
        <span role="status" className="text-good text-small">
          {hasRestarted && "HQ restarted."}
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
          wish={["The HQ", "restarted"]}
          title={`Restart ${confirmation.displayName || "HQ"}?`}
          description={`This will interrupt work on ${confirmation.displayName || "this HQ"} and load the HQ version included with this Desktop app. It may not be an upgrade.`}
          confirmLabel="Restart HQ"
          look="primary"
          onConfirm={() => restart(confirmation)}
          onClose={() => setConfirmation(null)}
        />
      )}
    </CardPart>
  );
}

/** A silent HQ has verified nothing: what could not be verified before stays so. */
function useVersionRelation(context: HqVersionContext | undefined) {
  const unverified = useRef<string>(undefined);
  const { hqId, canRestart, version } = context ?? {};
  if (version || !canRestart)
    unverified.current = version?.relation === "unknown" ? hqId : undefined;
  return version?.relation ?? (hqId && hqId === unverified.current ? "unknown" : undefined);
}
