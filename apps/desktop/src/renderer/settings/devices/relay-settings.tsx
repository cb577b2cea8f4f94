/*
 * Shows the state of remote access for this HQ and, inside it, the device list passed as
 * `children`. The status decides the body: setup notice, account check, sign-in hint, or the name
 * line with the devices. The children are rendered only when the HQ is enrolled and signed in, so
 * the reads inside them do not start before that.
 */
import { Link } from "@tanstack/react-router";
import type { ReactNode } from "react";
import type { ControlPlaneStatus } from "../../../shared/account.ts";
import { ACCOUNT_AWAY, useIsAccountAway } from "../../account/account-recovery.ts";
import { useAccountAuth } from "../../account/use-account-auth.ts";
import { useGatewayStatus } from "../../hq-state/use-gateway-status.ts";
import { useIsRemoteHq } from "../../hq-state/use-hq-capability.ts";
import { TitledCard } from "../../ui/card.tsx";
import { linkClass } from "../../ui/link-button.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { SetUpRemoteAccess } from "./set-up-remote-access.tsx";

interface RelaySettingsProps {
  /** None until it is read. */
  readonly status: ControlPlaneStatus | undefined;
  /**
   * Shown on its own condition, so it can stand above the content of a status that is still there.
   */
  readonly failure: string | null;
  readonly onRetry: () => void;
  /**
   * Undefined while the name is unknown; the line then ends in an ellipsis.
   */
  readonly hqName: string | undefined;
  /** Its devices, shown only while the account can be asked for them. */
  readonly children: ReactNode;
}

/** Whether this HQ can be reached from elsewhere. */
export function RelaySettings({ status, failure, onRetry, hqName, children }: RelaySettingsProps) {
  // Tells a signed-out account from one whose sign-in is still loading, so the sign-in link does
  // not flash up too early.
  const { isLoaded } = useAccountAuth();
  const isAway = useIsAccountAway();
  const isRemote = useIsRemoteHq();
  // An unhealthy gateway counts as a stopped HQ only when the HQ in use is the local one.
  const isStopped = useGatewayStatus().status === "unhealthy" && !isRemote;
  return (
    <TitledCard
      level={3}
      title="Remote access"
      description="Turn on remote access to reach your crewlet from your phone and the web."
    >
      {failure !== null && <ReadFailure onRetry={onRetry}>{failure}</ReadFailure>}
      {!status && failure === null && <Reading>Checking this HQ…</Reading>}
      {status?.enrolled === false && <SetUpRemoteAccess />}
      {status?.enrolled && !status.signedIn && !isLoaded && (
        <Reading>Checking your account…</Reading>
      )}
      {status?.enrolled && !status.signedIn && isLoaded && (
        <p>
          Your phones stay paired.{" "}
          {isAway ? (
            ACCOUNT_AWAY
          ) : (
            <Link to="/account" className={linkClass}>
              Sign in to change remote access.
            </Link>
          )}
        </p>
      )}
      {status?.enrolled && status.signedIn && (
        <>
          <p className="wrap-anywhere">
            {isStopped ? "HQ not running" : "HQ ready"}: {hqName ?? "…"}
          </p>
          {children}
        </>
      )}
    </TitledCard>
  );
}
