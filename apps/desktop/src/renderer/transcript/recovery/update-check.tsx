/*
 * Leads the user from a refused version to a newer one, with a button that searches or restarts
 * and a status line below it. The search's answer and a later download failure both feed the
 * `check` state, which `statusLine` puts into words. Once an update is ready, the restart button
 * takes over and the status line is emptied.
 */
import { useEffect, useState } from "react";
import type { UpdateCheckAnswer } from "../../../shared/app.ts";
import { api } from "../../lib/api.ts";
import { restartToUpdate, useUpdate } from "../../lib/use-update.ts";
import { Button } from "../../ui/button.tsx";
import { Actions, RetryFailed, ViewLogs } from "./card-parts.tsx";

interface UpdateCheckProps {
  /** Who refuses this version. */
  service: string;
  onRetry: (() => void) | undefined;
  retryFailed: boolean;
  onViewLogs: (() => void) | undefined;
}

interface Check {
  readonly state: UpdateCheckAnswer["state"] | "idle" | "checking" | "download-failed";
  readonly version?: string;
}

/** The way to a newer orvanta, from the search for it to the restart. */
export function UpdateCheck({ service, onRetry, retryFailed, onViewLogs }: UpdateCheckProps) {
  const isReady = useUpdate()?.ready ?? false;
  const [check, setCheck] = useState<Check>({ state: "idle" });
  // Subscribes once for the component's life. The updater function reads the state of that moment,
  // not of the first render, and a failure counts only during a download. Spreading `now` keeps
  // the version, which the failure line names.
  useEffect(
    () =>
      api.onUpdateFailed(() =>
        setCheck((now) =>
          now.state === "downloading" ? { ...now, state: "download-failed" } : now,
        ),
      ),
    [],
  );

  const search = () => {
    setCheck({ state: "checking" });
    // A rejected call ends as "failed" too; otherwise the button would stay busy.
    api.updateCheck().then(setCheck, () => setCheck({ state: "failed" }));
  };

  return (
    <>
      <Actions>
        {isReady ? (
          <Button look="primary" onClick={restartToUpdate}>
            Restart to update
          </Button>
        ) : (
          <Button look="primary" busy={check.state === "checking"} onClick={search}>
            Check for updates
          </Button>
        )}
        {onRetry && <Button onClick={onRetry}>Retry</Button>}
        {onRetry && retryFailed && <RetryFailed />}
        {onViewLogs && <ViewLogs onClick={onViewLogs} />}
      </Actions>
      <p aria-live="polite" className="mt-1 empty:hidden">
        {!isReady && statusLine(check, service)}
      </p>
    </>
  );
}

/**
 * Idle gives null, which leaves the paragraph empty and hides it through its `empty:hidden` class.
 */
function statusLine({ state, version }: Check, service: string): string | null {
  switch (state) {
    case "idle":
      return null;
    case "checking":
      return "Checking for updates…";
    case "downloading":
      return `Downloading orvanta ${version}. Restart to update when it is ready.`;
    case "download-failed":
      return `The download of orvanta ${version} did not finish. Check for updates to try again.`;
    case "none":
      return `orvanta is up to date, but ${service} does not accept it yet. Choose another model, or try again later.`;
    case "failed":
      return "orvanta could not check for updates. Try again later.";
  }
}
