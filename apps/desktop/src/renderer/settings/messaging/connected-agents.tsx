import type { ChannelRecord } from "../../../shared/integrations.ts";
import { areAgentsKnown, isActiveAgent, useAgentsStore } from "../../hq-state/agents-store.ts";
import { Badge } from "../../ui/badge.tsx";

/** How many agents a messaging app reaches, and whether a rule leads to one that is gone. */
export function useConnectedAgents({ routing }: ChannelRecord) {
  const agents = useAgentsStore((state) => state.agents);
  const areKnown = useAgentsStore(areAgentsKnown);
  const routed = new Set(routing.map(({ agentId }) => agentId));
  const found = agents.filter(({ id }) => routed.has(id));
  const count = areKnown ? found.filter(isActiveAgent).length : routed.size;
  return { count, isOneMissing: areKnown && found.length < routed.size };
}

export function ConnectionBadge({ channel }: { channel: ChannelRecord }) {
  const { count, isOneMissing } = useConnectedAgents(channel);
  if (isOneMissing) return <Badge tone="warn">Agent not found</Badge>;
  return count === 0 ? <Badge tone="warn">No agent</Badge> : <Badge tone="good">Connected</Badge>;
}
