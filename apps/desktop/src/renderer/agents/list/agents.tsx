import { Link } from "@tanstack/react-router";
import { Bot, Plus } from "lucide-react";
import { useDeferredValue, useEffect, useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import { AgentsReadFailure } from "../../agent-parts/agents-read-failure.tsx";
import { agentListStatus, useAgentsStore } from "../../hq-state/agents-store.ts";
import { createKeptPlace } from "../../hq-state/kept-place.ts";
import { buttonClass } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";
import { Page } from "../../ui/page.tsx";
import { Reading } from "../../ui/read-state.tsx";
import { SearchField } from "../../ui/search-field.tsx";
import { RemoveAgentDialog } from "../remove-agent-dialog.tsx";
import { AgentTable } from "./agent-table.tsx";

const place = createKeptPlace();

export function Agents() {
  const status = useAgentsStore(agentListStatus);
  const [search, setSearch] = useState("");
  // Typing never waits for a long list to be drawn.
  const shownSearch = useDeferredValue(search);
  const [removeTarget, setRemoveTarget] = useState<AgentRecord | null>(null);

  useEffect(() => {
    useAgentsStore.getState().loadAgents();
  }, []);

  const actions = (
    <>
      <SearchField
        label="Search agents"
        placeholder="Search agents..."
        className="@2xl:w-60 w-44"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
      />
      <CreateLink look={status === "empty" ? "secondary" : "primary"}>Create agent</CreateLink>
    </>
  );

  return (
    <Page ref={place.keep} title="Crewlet" width="wide" actions={actions}>
      {status === "failed" && <AgentsReadFailure text="Your agents did not load." />}
      {status === "stale" && (
        <AgentsReadFailure stale text="The agent list did not update. It can be out of date." />
      )}
      {status === "loading" && <Reading>Loading…</Reading>}
      {status === "empty" && (
        <EmptyState
          framed
          icon={Bot}
          title="No agents yet."
          action={<CreateLink look="primary">Create your first agent</CreateLink>}
        />
      )}
      {(status === "ready" || status === "stale") && (
        <AgentTable search={shownSearch} onRemove={setRemoveTarget} />
      )}
      {removeTarget && (
        <RemoveAgentDialog
          agent={removeTarget}
          onRemove={() => useAgentsStore.getState().removeAgent(removeTarget.id)}
          onClose={() => setRemoveTarget(null)}
        />
      )}
    </Page>
  );
}

function CreateLink({ look, children }: { look: "primary" | "secondary"; children: string }) {
  return (
    <Link to="/deploy" className={buttonClass(look)}>
      <Plus />
      {children}
    </Link>
  );
}
