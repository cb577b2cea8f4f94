import { Plug } from "lucide-react";
import { useEffect } from "react";
import type { AgentRecord } from "../../shared/agents.ts";
import type { ConnectorRecord } from "../../shared/integrations.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { useConnectorsStore } from "../hq-state/connectors-store.ts";
import { api } from "../lib/bridge.ts";
import { Button } from "../ui/button.tsx";
import { Notice } from "../ui/notice.tsx";

/** Tells when one of the agent's outside tools can't work without the user. */
export function ConnectorBanner({ agentId }: { agentId: string }) {
  const agent = useAgentsStore(({ agents }) => agents.find(({ id }) => id === agentId));
  const broken = useConnectorsStore(({ connectors }) => agent && firstBroken(agent, connectors));

  useEffect(() => {
    const { loadConnectors, initConnectorListeners } = useConnectorsStore.getState();
    loadConnectors();
    return initConnectorListeners();
  }, []);

  if (!broken) return null;
  const { name, status } = broken;
  const needsSignIn = status === "needs_reauth";
  const repair = () => {
    const { mcpReauthorize, mcpReconnectConnector } = api();
    // The connector's next status tells whether it helped.
    (needsSignIn ? mcpReauthorize(name) : mcpReconnectConnector(name)).catch(() => {});
  };
  return (
    <Notice
      tone="warn"
      role="status"
      action={
        <Button size="small" onClick={repair}>
          {needsSignIn ? "Re-authorize" : "Reconnect"}
        </Button>
      }
    >
      <Plug aria-hidden="true" className="mr-2 inline size-4" />
      {name} connector {needsSignIn ? "needs re-authorization" : "is offline"}
    </Notice>
  );
}

const BROKEN = ["needs_reauth", "error", "disconnected"];

const firstBroken = (
  { config }: AgentRecord,
  connectors: readonly ConnectorRecord[],
): ConnectorRecord | undefined =>
  config.mcpServers
    ?.flatMap((server) => connectors.find(({ name }) => name === server) ?? [])
    .find(({ status }) => BROKEN.includes(status));
