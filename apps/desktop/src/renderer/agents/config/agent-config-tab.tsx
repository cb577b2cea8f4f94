import { useState } from "react";
import type { AgentRecord, ConfiguredAgent } from "../../../shared/agents.ts";
import { NothingHere } from "../../ui/empty-state.tsx";
import type { CardPlace } from "./card-place.ts";
import { MessagesCard } from "./messages-card.tsx";
import { ModelsCard } from "./models-card.tsx";
import { PromptCard } from "./prompt-card.tsx";
import { ConnectorsCard, PluginsCard, ProvidersCard } from "./scope-cards.tsx";
import { SwarmCard } from "./swarm-card.tsx";
import { ToolsCard } from "./tools-card.tsx";
import { useAssignments } from "./use-assignments.ts";
import { WorkspaceCard } from "./workspace-card.tsx";

interface AgentConfigTabProps {
  agent: AgentRecord;
  messagingSupported: boolean;
  onBrowserToolEnabled: () => void;
}

export function AgentConfigTab({ agent, ...rest }: AgentConfigTabProps) {
  if (isConfigured(agent)) return <Cards agent={agent} {...rest} />;
  // Empty cards would pass for the agent's settings, and a save would write them.
  return (
    <NothingHere>
      Agent configuration is not available. Start the agent to view and edit its configuration.
    </NothingHere>
  );
}

const isConfigured = (agent: AgentRecord): agent is ConfiguredAgent => Boolean(agent.config);

/** One card for each side of an agent. At most one is open, and each saves only its own fields. */
function Cards({
  agent,
  messagingSupported,
  onBrowserToolEnabled,
}: AgentConfigTabProps & { agent: ConfiguredAgent }) {
  const [openCard, setOpenCard] = useState<string | null>(null);
  const providers = useAssignments(agent, "providers");

  const placeOf = (card: string): CardPlace => ({
    agent,
    open: openCard === card,
    // A card that closes late, after its save, leaves another one open.
    onOpenChange: (open) => setOpenCard((now) => (open ? card : now === card ? null : now)),
  });

  return (
    <div className="flex flex-col gap-2">
      <WorkspaceCard place={placeOf("workspace")} />
      <ModelsCard place={placeOf("models")} allowedProviders={providers.list ?? undefined} />
      <PromptCard place={placeOf("prompt")} />
      <ToolsCard place={placeOf("tools")} onBrowserToolEnabled={onBrowserToolEnabled} />
      <ConnectorsCard place={placeOf("connectors")} />
      <PluginsCard place={placeOf("plugins")} />
      <ProvidersCard place={placeOf("providers")} assigned={providers} />
      <SwarmCard place={placeOf("swarm")} />
      {messagingSupported && <MessagesCard place={placeOf("messages")} />}
    </div>
  );
}
