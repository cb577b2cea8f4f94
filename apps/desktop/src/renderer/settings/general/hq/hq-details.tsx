import { useState } from "react";
import type { ControlPlaneStatus } from "../../../../shared/account.ts";
import type { GatewayStatus, RelayConnection } from "../../../../shared/hq.ts";
import { useRead } from "../../../asking/use-read.ts";
import { useWrite } from "../../../asking/use-write.ts";
import { useIsRemoteHq } from "../../../hq-state/use-hq-capability.ts";
import { api } from "../../../lib/api.ts";
import { buildLabel } from "../../../ui/app-version.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { LinkButton } from "../../../ui/link-button.tsx";
import { localDateAndClock } from "../../../words/times.ts";
import { Fact, Facts } from "../../card-parts.tsx";
import type { HqPulse } from "./use-hq-pulse.ts";

const STATUS_LABEL: Record<GatewayStatus, string> = {
  starting: "Starting",
  healthy: "Running",
  unhealthy: "Not running",
};

const RELAY_LABEL: Record<RelayConnection, string> = {
  connected: "Connected",
  connecting: "Connecting",
  disconnected: "Not connected",
  stopped: "Stopped",
  disabled: "Not set up",
};

interface HqDetailsProps {
  pulse: HqPulse;
  /** The HQ's place in the account, once that is known. */
  account: ControlPlaneStatus | undefined;
}

export function HqDetails({ pulse, account }: HqDetailsProps) {
  const { status, context, failure } = pulse;
  // An HQ on another computer may run, and only be out of reach.
  const isAway = useIsRemoteHq() && status === "unhealthy";
  const dataDir = useRead(api.logsPaths).value?.dataDir;
  const build = useRead(api.getBuildInfo).value;
  const version = context?.version?.runningVersion;
  const since = status === "healthy" && localDateAndClock(context?.startedAt);
  const hqId = account?.enrolled ? account.hqId : null;
  const unknown = context || failure !== null ? "Unknown" : null;

  return (
    <Facts>
      <Fact term="HQ version">{version ? `HQ v${version}` : unknown}</Fact>
      <Fact term="Status">
        {isAway ? "Not reachable" : STATUS_LABEL[status]}
        {since && ` since ${since}`}
      </Fact>
      <Fact term="Relay">{context?.relay ? RELAY_LABEL[context.relay] : unknown}</Fact>
      <Fact term="Relay host">{account && (account.relayHost ?? "Not connected")}</Fact>
      <Fact term="HQ id" action={hqId && <CopyId hqId={hqId} />}>
        {account && (hqId ?? "Not set up yet")}
      </Fact>
      <Fact term="Desktop">{build && buildLabel(build)}</Fact>
      <Fact term="Data folder" action={dataDir && <ShowFolder path={dataDir} />}>
        {dataDir}
      </Fact>
    </Facts>
  );
}

function CopyId({ hqId }: { hqId: string }) {
  const [outcome, setOutcome] = useState("");
  const copy = () =>
    navigator.clipboard.writeText(hqId).then(
      () => setOutcome("Copied."),
      () => setOutcome("Could not copy."),
    );
  return (
    <>
      <LinkButton aria-label="Copy HQ id" onClick={copy}>
        Copy
      </LinkButton>
      <span role="status" className="text-ink-faint text-small">
        {outcome}
      </span>
    </>
  );
}

function ShowFolder({ path }: { path: string }) {
  const { failure, run } = useWrite(["The folder", "shown"]);
  return (
    <>
      <LinkButton onClick={() => run(() => api.openPath(path))}>Show in Finder</LinkButton>
      <FailureLine>{failure}</FailureLine>
    </>
  );
}
