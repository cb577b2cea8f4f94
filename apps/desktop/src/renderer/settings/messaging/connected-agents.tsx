import type { AgentRecord } from "../../../shared/agents.ts";
import type { ChannelRecord } from "../../../shared/integrations.ts";
import { areAgentsKnown, isActiveAgent, useAgentsStore } from "../../hq-state/agents-store.ts";
import { Badge } from "../../ui/badge.tsx";

/** Why nobody answers whom a rule leads to this agent. */
export function agentFault(agent: AgentRecord | undefined, areKnown: boolean): string | null {
  if (agent) return isActiveAgent(agent) ? null : "Agent disabled";
  return areKnown ? "Agent not found" : null;
}

/** How many agents a messaging app reaches, and what is wrong with the first that it doesn't. */
export function useConnectedAgents({ routing }: ChannelRecord) {
  const agents = useAgentsStore((state) => state.agents);
  const areKnown = useAgentsStore(areAgentsKnown);
  const faults = [...new Set(routing.map(({ agentId }) => agentId))].map((agentId) =>
    agentFault(
      agents.find(({ id }) => id === agentId),
      areKnown,
    ),
  );
  const count = faults.filter((fault) => fault === null).length;
  return { count, fault: faults.find(Boolean) ?? (count === 0 && "No agent") };
}

export function ConnectionBadge({ channel }: { channel: ChannelRecord }) {
  const { fault } = useConnectedAgents(channel);
  return <Badge tone={fault ? "warn" : "good"}>{fault || "Connected"}</Badge>;
}
