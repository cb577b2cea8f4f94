/*
 * Shows one card for the managed browser, or nothing at all. `offerFor` turns the browser status
 * into an offer, the word "progress" or null, and the component renders that decision without
 * looking at the install state itself. The offer's button and the retry of the progress view start
 * the same write, so one `busy` flag holds back both.
 */
import type { BrowserStatus } from "../../../shared/hq.ts";
import { BrowserInstallStatus } from "../../agent-parts/browser/browser-install-status.tsx";
import {
  browserNotStartingCopy,
  browserNotStartingNextStep,
} from "../../agent-parts/browser/browser-words.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useBrowserStore } from "../../hq-state/browser-store.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";

/** The browser that the HQ can download and keep up to date. */
export function ManagedBrowserPanel({ status }: { status: BrowserStatus }) {
  // The store keeps a failure, and the page shows it.
  const { busy, run } = useWrite(["The browser", "installed"]);
  // Reads the action at the moment of the click, so the panel needs no subscription to the store.
  const install = () => run(useBrowserStore.getState().install);
  const offer = offerFor(status);

  if (offer === null) return null;
  if (offer === "progress") {
    return (
      <Card>
        <BrowserInstallStatus install={status.install} onRetry={install} retryDisabled={busy} />
      </Card>
    );
  }
  return (
    <Card className="flex flex-col items-start gap-3">
      <div className="flex flex-col gap-0.5">
        <p role="status" className="wrap-anywhere">
          {offer.text}
        </p>
        <p className="text-ink-muted">{offer.detail}</p>
      </div>
      <Button look={status.source ? "secondary" : "primary"} disabled={busy} onClick={install}>
        {offer.action}
      </Button>
    </Card>
  );
}

interface Offer {
  readonly text: string;
  readonly detail: string;
  readonly action: string;
}

/**
 * The order of the checks decides. A failed install with a `managedBuildId` becomes an update
 * offer, because a usable browser is still there; the same failure without one falls through to
 * "progress", whose view has the retry.
 */
function offerFor(status: BrowserStatus): Offer | "progress" | null {
  const { source, managedBuildId, unverifiedPath, install, sizes } = status;
  const update = (text: string): Offer => ({
    text,
    detail: `If a newer version is available, this downloads about ${sizes.downloadMb} MB.`,
    action: "Check for an update now",
  });

  if (install.state === "failed" && managedBuildId) {
    return update(
      `The managed browser is installed. The last update check failed: ${install.error ?? ""}`,
    );
  }
  // Also takes in a failed first install, so below this line the state is either "idle" or "done".
  if (install.state !== "idle" && install.state !== "done") return "progress";
  if (source === null && unverifiedPath) {
    return {
      text: browserNotStartingCopy(status),
      detail: browserNotStartingNextStep(status),
      action: `Download a browser anyway (about ${sizes.downloadMb} MB)`,
    };
  }
  if (source === "managed") {
    return update("The managed browser is installed and updates itself weekly.");
  }
  // Reached after "done" when the source is not the managed browser: there is nothing left to
  // offer.
  if (install.state === "done") return null;
  return {
    text: "orvanta can download a browser for your agents to use.",
    detail: `About ${sizes.downloadMb} MB to download, about ${sizes.diskMb} MB on disk.`,
    action: "Download browser",
  };
}
