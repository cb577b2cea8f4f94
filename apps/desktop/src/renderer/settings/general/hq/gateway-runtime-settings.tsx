import { Cloud, Server } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { GatewayConnectionStatus } from "../../../../shared/hq.ts";
import { useRead } from "../../../asking/use-read.ts";
import { useDeployment } from "../../../connection/deployment.ts";
import { DeploymentNote } from "../../../connection/deployment-note.tsx";
import { ReadableAddressNote } from "../../../connection/readable-address-note.tsx";
import { RunningHqList } from "../../../connection/running-hqs.tsx";
import { ChoiceFailure } from "../../../connection/wizard/choice-failure.tsx";
import { GatewayConnectionWizard } from "../../../connection/wizard/gateway-connection-wizard.tsx";
import { useConnectionWizard } from "../../../connection/wizard/use-connection-wizard.ts";
import { useFocusAfter } from "../../../hands/use-focus-after.ts";
import { api } from "../../../lib/api.ts";
import { useUndoToastStore } from "../../../lib/undo-toast-store.ts";
import { Button } from "../../../ui/button.tsx";
import { ReadFailure } from "../../../ui/read-state.tsx";
import { CardPart } from "../../card-parts.tsx";

const ISSUE_WORDS: Readonly<Record<string, string>> = {
  repair_required: "reconnect required",
  update_required: "update required",
  rate_limited: "rate limited",
};

/** Which HQ the application works with. */
export function GatewayRuntimeSettings() {
  const { value: status, failure, reload, put } = useRead(api.gatewayConnectionGet);
  const [showWizard, setShowWizard] = useState(false);
  const isDeploying = useDeployment(({ deployment }) => deployment?.state === "running");
  const changeButton = useRef<HTMLButtonElement>(null);
  useFocusAfter(showWizard, changeButton);
  useEffect(() => api.gatewayOnStatus(reload), [reload]);

  const connected = (next: GatewayConnectionStatus) => {
    put(next);
    setShowWizard(false);
    // With another HQ the page begins anew at its top, far from these controls.
    const { profile } = next;
    const name = profile.mode === "local" ? "the HQ on this computer" : profile.name || "that HQ";
    useUndoToastStore.getState().show(`orvanta now uses ${name}.`);
  };
  const choice = useConnectionWizard(connected);
  const switchToLocal = () => {
    // With this choice the user no longer waits for the server that is being installed.
    if (isDeploying) setShowWizard(false);
    choice.switchToLocal();
  };

  const remote = status?.profile.mode === "relay" ? status.profile : null;
  const Icon = remote ? Cloud : Server;
  return (
    <CardPart label="HQ connection">
      <div className="flex flex-wrap items-center gap-3">
        <Icon className="size-5 shrink-0 text-ink-faint" />
        <div className="wrap-anywhere min-w-0 grow basis-40">
          <p className="font-medium">{status ? statusText(status) : "Checking..."}</p>
          <p className="min-h-4.5 text-ink-faint text-small">
            {remote ? remote.managementBaseUrl || "Remote HQ" : status && "127.0.0.1"}
          </p>
          {status?.issue && <p className="text-small text-warn">{status.issue.message}</p>}
        </div>
        <div className="flex flex-wrap gap-2">
          {remote && (
            <Button busy={choice.running !== null} onClick={switchToLocal}>
              Use this computer
            </Button>
          )}
          <Button ref={changeButton} aria-expanded={showWizard} onClick={() => setShowWizard(true)}>
            Change HQ
          </Button>
        </div>
      </div>
      {remote && (
        <p className="text-ink-muted text-small">
          This HQ keeps running when you change to another one. “Change HQ” brings you back.
          {remote.server && (
            <>
              {" "}
              To stop it for good, run{" "}
              <code data-selectable className="font-mono text-ink">
                ssh {remote.server} systemctl --user disable --now zelk-gateway
              </code>
            </>
          )}
        </p>
      )}
      <RunningHqList />
      <ReadableAddressNote addresses={[remote?.managementBaseUrl, remote?.chatBaseUrl]} />
      {!showWizard && <DeploymentNote onConnected={connected} />}
      {showWizard && (
        <div className="-mx-4 mt-1 border-line border-t px-4 pt-3">
          <GatewayConnectionWizard onConnected={connected} onCancel={() => setShowWizard(false)} />
        </div>
      )}
      {failure !== null && <ReadFailure onRetry={reload}>{failure}</ReadFailure>}
      <ChoiceFailure>{choice.failure?.text}</ChoiceFailure>
    </CardPart>
  );
}

function statusText(status: GatewayConnectionStatus): string {
  const { health, issue } = status;
  return `${statusLabel(status)} - ${(issue && ISSUE_WORDS[issue.kind]) ?? health}`;
}

const statusLabel = ({ profile }: GatewayConnectionStatus): string =>
  profile.mode === "local" ? "This computer" : profile.name || "Existing HQ";
