import { Link, useNavigate, useParams } from "@tanstack/react-router";
import { ArrowLeft, Bot } from "lucide-react";
import { useEffect, useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import { AgentsReadFailure } from "../../agent-parts/agents-read-failure.tsx";
import { untilKnown } from "../../asking/outcome-unknown.ts";
import { useIsShown } from "../../asking/use-is-shown.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useChannelsStore } from "../../hq-state/channels-store.ts";
import { holdHq } from "../../lib/hq-store.ts";
import { buttonClass } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";
import { Reading } from "../../ui/read-state.tsx";
import { AgentPage } from "./agent-page.tsx";

export function AgentDetail() {
  const { id } = useParams({ from: "/agents/$id" });
  // Nothing of one agent's page, least of all a draft, carries over to the next.
  return <FindAgent key={id} id={id} />;
}

function FindAgent({ id }: { id: string }) {
  const navigate = useNavigate();
  const listed = useAgentsStore(({ agents }) => agents.find((agent) => agent.id === id));
  const loading = useAgentsStore((store) => store.loading);
  const hasFailed = useAgentsStore((store) => store.error !== null);
  const [isFirstLoad, setFirstLoad] = useState(true);
  const [isRemoving, setRemoving] = useState(false);
  const [isSameHq] = useState(holdHq);
  const isShown = useIsShown();
  // When the agent leaves the list its page stays: something may be typed there.
  const [last, setLast] = useState<AgentRecord>();
  if (listed && listed !== last) setLast(listed);
  const agent = listed ?? (isSameHq() ? last : undefined);

  useEffect(() => {
    useChannelsStore.getState().loadChannels();
    useAgentsStore
      .getState()
      .loadAgents()
      .then(() => setFirstLoad(false));
  }, []);

  const remove = async () => {
    setRemoving(true);
    const removing = useAgentsStore.getState().removeAgent(id);
    // When the answer is lost, the outcome is known only after the dialog has said so.
    const leaving = untilKnown(removing, () => {}).then(
      // A user who has gone to another page meanwhile stays there.
      () => (isShown() ? navigate({ to: "/agents" }) : undefined),
      () => setRemoving(false),
    );
    await removing;
    await leaving;
  };

  if (agent) return <AgentPage agent={agent} isGone={!listed && !isRemoving} onRemove={remove} />;
  if (isFirstLoad || loading) {
    return (
      <div className="m-auto">
        <Reading>Loading…</Reading>
      </div>
    );
  }
  const back = (
    <Link to="/agents" className={buttonClass()}>
      <ArrowLeft />
      Back to Agents
    </Link>
  );
  if (!hasFailed) return <EmptyState icon={Bot} title="Agent not found." action={back} />;
  return (
    <div className="m-auto flex max-w-lg flex-col items-center gap-4 p-8">
      <AgentsReadFailure text="This agent did not load." />
      {back}
    </div>
  );
}
