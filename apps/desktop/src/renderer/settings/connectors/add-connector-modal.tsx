/*
 * Holds the dialog in which a connector is added or authorized. Without an attempt it shows the
 * form; once `flows` has an attempt, the link to the authorization page and the wait take the
 * form's place in the same dialog. All state lives in `flows`, so closing, checking again and
 * cancelling are only passed on to it.
 */
import { useEffect, useRef } from "react";
import { visibleText } from "../../../shared/visible-text.ts";
import { Button, buttonClass } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { Reading } from "../../ui/read-state.tsx";
import { ConnectorForm } from "./connector-form.tsx";
import type { ConnectorFlows } from "./use-connector-flows.ts";

/** The form of a new connector, and the wait for a connector's sign-in. Open while mounted. */
export function AddConnectorModal({ flows }: { flows: ConnectorFlows }) {
  const { attempt, dialog, close } = flows;
  // A name only for a connector that already existed. An attempt that began in the form keeps the
  // title "New connector", although the body has changed to the authorization.
  const existingName = dialog === "existing" && attempt?.name;
  return (
    <Dialog
      open
      onOpenChange={close}
      title={existingName ? `Authorize ${visibleText(existingName)}` : "New connector"}
      description={
        existingName
          ? "Complete sign-in to connect this server."
          : "Add an MCP server to extend your agents"
      }
    >
      {attempt ? (
        <Authorization flows={flows} attempt={attempt} />
      ) : (
        <ConnectorForm onAdd={flows.add} onCancel={close} />
      )}
    </Dialog>
  );
}

function Authorization(props: {
  flows: ConnectorFlows;
  attempt: NonNullable<ConnectorFlows["attempt"]>;
}) {
  const { flows, attempt } = props;
  // An error of the user's latest action comes before the one that the attempt carries.
  const failure = flows.actionError ?? attempt.error;
  // Holds back checking and a second cancel, while Close stays usable.
  const isCancelling = flows.busyAction === "cancel";
  const link = useRef<HTMLAnchorElement>(null);
  // The empty list makes this run once on mount, so later renders do not pull the focus back to
  // the link.
  useEffect(() => link.current?.focus(), []);

  // The pressed button stands inside the failure notice and goes with it when the failure clears,
  // so the focus moves to the link first.
  const checkAgain = () => {
    link.current?.focus();
    flows.checkAgain();
  };

  return (
    <>
      <p data-awaits-browser>Authorization required. Click the link below to authenticate:</p>
      <a
        ref={link}
        href={attempt.authUrl}
        target="_blank"
        rel="noreferrer"
        className={buttonClass("primary", "large")}
      >
        Open Authorization Page →
      </a>
      {failure && (
        <FailureNotice
          action={
            <Button size="small" disabled={isCancelling} onClick={checkAgain}>
              Check again
            </Button>
          }
        >
          {failure}
        </FailureNotice>
      )}
      {attempt.polling && <Reading atOnce>Waiting for authorization...</Reading>}
      <footer className="flex justify-end gap-2 pt-1">
        <Button
          look="quiet"
          aria-label="Cancel authorization"
          disabled={isCancelling}
          onClick={() => flows.cancel(attempt.name)}
        >
          {isCancelling ? "Cancelling..." : "Cancel authorization"}
        </Button>
        <Button onClick={flows.close}>Close</Button>
      </footer>
    </>
  );
}
