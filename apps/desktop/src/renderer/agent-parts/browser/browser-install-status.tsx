import type { BrowserInstall } from "../../../shared/hq.ts";
import { Button } from "../../ui/button.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { Progress } from "../../ui/progress.tsx";

interface BrowserInstallStatusProps {
  install: BrowserInstall;
  onRetry: () => void;
  retryDisabled: boolean;
}

/** How far the managed browser's install has come; nothing before it and after its success. */
export function BrowserInstallStatus({
  install: { state, done, total, error },
  onRetry,
  retryDisabled,
}: BrowserInstallStatusProps) {
  if (state === "failed") {
    const retry = (
      <Button size="small" disabled={retryDisabled} onClick={() => onRetry()}>
        Try again
      </Button>
    );
    return (
      <FailureNotice action={retry}>{error || "The browser could not be installed."}</FailureNotice>
    );
  }
  if (state !== "downloading" && state !== "verifying") return null;

  const share =
    state === "downloading" && total > 0 ? Math.min(Math.max(done / total, 0), 1) : null;
  return (
    <div className="flex flex-col gap-2">
      <Progress label="Download progress" share={share} />
      <p role="status" className="text-ink-muted tabular-nums">
        {state === "downloading" ? "Downloading…" : "Checking that it starts…"}
        {/* A screen reader would read out each of them. */}
        {share !== null && <span aria-hidden="true"> {Math.round(share * 100)}%</span>}
      </p>
    </div>
  );
}
