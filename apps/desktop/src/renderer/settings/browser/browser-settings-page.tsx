import { useEffect } from "react";
import type { BrowserStatus } from "../../../shared/hq.ts";
import { browserSourceLabel } from "../../agent-parts/browser/browser-words.ts";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useFollowedBrowser } from "../../hq-state/browser-store.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { Notice } from "../../ui/notice.tsx";
import { Page } from "../../ui/page.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { ManagedBrowserPanel } from "./managed-browser-panel.tsx";

export function BrowserSettingsPage() {
  const { status, statusError, loadStatus, refreshStatus } = useFollowedBrowser();
  useEffect(() => void loadStatus(), [loadStatus]);
  useKeptFresh(refreshStatus);

  return (
    <Page level={2} title="Browser" description="The browser your agents use to browse the web.">
      {statusError !== null && <ReadFailure onRetry={loadStatus}>{statusError}</ReadFailure>}
      {!status && statusError === null && <Reading>Loading…</Reading>}
      {status && <StatusCard status={status} onCheck={() => loadStatus({ refresh: true })} />}
      {status &&
        (status.source === null || status.source === "managed" ? (
          <ManagedBrowserPanel status={status} />
        ) : (
          <Notice>{supersededCopy(status)}</Notice>
        ))}
    </Page>
  );
}

function StatusCard({ status, onCheck }: { status: BrowserStatus; onCheck: () => Promise<void> }) {
  const { busy, run } = useWrite(["The browser", "checked"]);
  return (
    <TitledCard
      level={3}
      title={headline(status)}
      description={
        status.path && <span className="wrap-anywhere font-mono text-small">{status.path}</span>
      }
      actions={
        <Button size="small" busy={busy} onClick={() => run(onCheck)}>
          {busy ? "Checking…" : "Check again"}
        </Button>
      }
    >
      <p className="text-ink-muted">Agent browsers open right now: {status.liveSessions}</p>
    </TitledCard>
  );
}

function headline({ source, managedBuildId, unverifiedSource, unverifiedPath }: BrowserStatus) {
  return source === null && unverifiedSource && unverifiedPath
    ? `${browserSourceLabel(unverifiedSource, managedBuildId)} (did not start)`
    : browserSourceLabel(source, managedBuildId);
}

function supersededCopy({ source, managedBuildId, sizes }: BrowserStatus): string {
  const name = browserSourceLabel(source, managedBuildId);
  return managedBuildId
    ? `Your agents use ${name}. A managed browser (${managedBuildId}, about ${sizes.diskMb} MB) is also installed. It is not being updated while ${name} is available.`
    : `Your agents use ${name}. The managed browser is not needed.`;
}
