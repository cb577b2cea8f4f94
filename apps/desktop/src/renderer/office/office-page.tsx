/*
 * Runs the office store for as long as the page is mounted and shows what it yields: a line of
 * counts, a banner about the connection, notices of failed reads, and the office itself. The
 * agents store decides first between failure, emptiness and the room, and a placeholder fills in
 * until the model has characters. The page picks small values from the stores, while Office below
 * reads the whole model.
 */
import { Link } from "@tanstack/react-router";
import { useEffect } from "react";
import { agentListStatus, useAgentsStore } from "../hq-state/agents-store.ts";
import { useNeedsYouStore } from "../hq-state/needs-you-store.ts";
import { buttonClass } from "../ui/button.tsx";
import { EmptyState } from "../ui/empty-state.tsx";
import { FailureNotice } from "../ui/failure-notice.tsx";
import { Notice } from "../ui/notice.tsx";
import { Page } from "../ui/page.tsx";
import { HqAtNight } from "../ui/pixel-scenes.tsx";
import { ReadFailure } from "../ui/read-state.tsx";
import type { OfficeModel } from "./model/model.ts";
import { countLine } from "./model/wording.ts";
import { OfficeBody } from "./office-body.tsx";
import { rosterHeight } from "./roster/office-roster.tsx";
import { useOfficeStore } from "./store/office-store.ts";

/**
 * Null means no banner. As a Record over the connection states, it stops compiling when a new
 * state has no entry.
 */
const BANNER: Record<OfficeModel["connection"], string | null> = {
  connected: null,
  connecting: "HQ starting",
  disconnected: "HQ unreachable. States return when it answers.",
};

export function OfficePage() {
  // The store's stop is the effect's cleanup, so it is called bare, without the store as its this.
  useEffect(() => {
    const { start, stop } = useOfficeStore.getState();
    start();
    return stop;
  }, []);
  // Without agents the rest of the page says why.
  const hasAgents = useAgentsStore(({ agents }) => agents.length > 0);
  // The selectors here return a text or null instead of the model, so a new model that gives the
  // same text doesn't by itself draw the page again.
  const counts = useOfficeStore(({ model }) => (model && hasAgents ? countLine(model) : ""));
  const banner = useOfficeStore(({ model }) => model && BANNER[model.connection]);
  const error = useOfficeStore((office) => office.error);
  const needsError = useNeedsYouStore((needs) => needs.error);
  // While the HQ is away, the banner says it all.
  const isReachable = useOfficeStore(({ model }) => model && model.connection !== "disconnected");

  // The status element stays mounted without a banner, since screen readers announce changes
  // inside a live region that already exists. Until the model exists, isReachable is null, which
  // also holds back the notice about needs.
  return (
    <Page title="Office" description={<p className="min-h-6">{counts}</p>} width="full" fills>
      <div role="status" className={banner ? undefined : "sr-only"}>
        {banner && <Notice tone="warn">{banner}</Notice>}
      </div>
      {hasAgents && error !== null && (
        <FailureNotice>Could not load the chat list. {error}</FailureNotice>
      )}
      {hasAgents && needsError !== null && isReachable && (
        <FailureNotice>Could not load who needs you. {needsError}</FailureNotice>
      )}
      <Office />
    </Page>
  );
}

/**
 * A failed or empty list of agents returns before the model is used, so a model that still has
 * characters from an earlier list isn't drawn in its place.
 */
function Office() {
  const status = useAgentsStore(agentListStatus);
  const model = useOfficeStore((office) => office.model);

  if (status === "failed") {
    const retry = () => useAgentsStore.getState().loadAgents();
    return <ReadFailure onRetry={retry}>Agents did not load.</ReadFailure>;
  }
  if (status === "empty") {
    const manage = (
      <Link to="/agents" className={buttonClass("primary")}>
        Manage agents
      </Link>
    );
    return <EmptyState art={<HqAtNight floorsLit={0} />} title="No agents yet." action={manage} />;
  }
  // The model follows the list of agents a moment later.
  const isReady = status !== "loading" && model !== null && model.characters.length > 0;
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-hidden rounded-card border border-line bg-panel">
      {isReady ? <OfficeBody model={model} /> : <LoadingOffice />}
    </div>
  );
}

/**
 * Its lower strip takes rosterHeight from the roster, so the placeholder follows when that height
 * changes.
 */
function LoadingOffice() {
  return (
    <div
      role="status"
      aria-busy
      aria-label="Loading office"
      className="flex flex-1 flex-col motion-safe:animate-breathe"
    >
      <div className="flex-1 bg-raised" />
      <div className="p-2" style={{ height: rosterHeight }}>
        <div className="h-6 w-1/2 rounded-control bg-raised" />
      </div>
    </div>
  );
}
