import { RefreshCw } from "lucide-react";
import { useEffect, useRef } from "react";
import { useStore } from "zustand";
import type { HqVersionStatus } from "../../../../shared/hq.ts";
import { onHqSwitch } from "../../../hq-state/hq-store.ts";
import { api } from "../../../lib/bridge.ts";
import { bringIntoView } from "../../../lib/bring-into-view.ts";
import { useFocusReturn } from "../../../lib/use-focus-return.ts";
import { Button } from "../../../ui/button.tsx";
import { ConfirmDialog } from "../../../ui/confirm-dialog.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { LinkButton } from "../../../ui/link-button.tsx";
import { Notice } from "../../../ui/notice.tsx";
import { ReadFailure } from "../../../ui/read-state.tsx";
import { CardPart } from "../../card-parts.tsx";
import { createHqRestart } from "./hq-restart.ts";

const WARNINGS: Partial<Record<HqVersionStatus["relation"], string>> = {
  older: "This HQ is older than the HQ included with this Desktop app.",
  unknown: "HQ version could not be verified.",
};

/** Of every visit: a restart takes a while, and whoever comes back must not ask for a second one. */
const hqRestart = createHqRestart();
onHqSwitch(() => hqRestart.setState({ context: null }));

export function HqRestartControls() {
  const { context, readError, confirmation, restarting, result, ...actions } = useStore(hqRestart);
  const { enter, read, ask, cancel, restart } = actions;
  const button = useRef<HTMLButtonElement>(null);

  useEffect(() => {
    const leave = enter();
    const stopStatus = api().gatewayOnStatus(read);
    window.addEventListener("focus", read);
    return () => {
      leave();
      stopStatus();
      window.removeEventListener("focus", read);
    };
  }, [enter, read]);

  // The dialog closes while the button is off, so the focus can come back only at the end.
  useFocusReturn(restarting, button);

  const failure = typeof result === "object" ? result.failure : null;
  const warning = context?.canRestart && context.version && WARNINGS[context.version.relation];
  return (
    <CardPart>
      {warning && (
        <Notice tone="warn" role="status">
          <strong className="block font-semibold">{context.displayName}</strong>
          {warning} <LinkButton onClick={() => button.current?.focus()}>Restart HQ</LinkButton> to
          load the version included with this Desktop app.
        </Notice>
      )}
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <Button
          ref={button}
          disabled={!context?.canRestart || restarting || confirmation !== null}
          onClick={ask}
        >
          <RefreshCw className={restarting ? "motion-safe:animate-spin" : undefined} />
          {restarting ? "Restarting..." : "Restart HQ"}
        </Button>
        <FailureLine>{failure !== null && "Could not restart HQ. Try again."}</FailureLine>
        <span role="status" className="text-good text-small">
          {result === "success" && "HQ restarted."}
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
      {readError && (
        <ReadFailure retryLabel="Check again" onRetry={read}>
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
          onConfirm={restart}
          onClose={cancel}
        />
      )}
    </CardPart>
  );
}
