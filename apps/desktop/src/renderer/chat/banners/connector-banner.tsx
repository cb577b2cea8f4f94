import { useNavigate } from "@tanstack/react-router";
import { useEffect, useRef, useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { ConnectorRecord } from "../../../shared/integrations.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useConnectors, useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { Button } from "../../ui/button.tsx";
import { Notice } from "../../ui/notice.tsx";

/** Tells when one of the agent's outside tools can't work without the user. */
export function ConnectorBanner({ agentId }: { agentId: string }) {
  const agent = useAgentsStore(({ agents }) => agents.find(({ id }) => id === agentId));
  const connectors = useConnectors();
  const broken = agent && firstBroken(agent, connectors);
  const navigate = useNavigate();
  /** The others can be repaired meanwhile. */
  const [repairing, setRepairing] = useState<readonly string[]>([]);
  const shownFor = useRef<string | null>(null);
  useEffect(() => {
    shownFor.current = agentId;
    return () => {
      shownFor.current = null;
    };
  }, [agentId]);

  if (!broken) return null;
  const { name, status } = broken;
  const needsSignIn = status === "needs_reauth";
  const repair = async () => {
    const { reauthorizeConnector, reconnectConnector } = useConnectorsStore.getState();
    setRepairing((others) => [...others, name]);
    // After a failure the banner stays.
    const repaired = await (needsSignIn ? reauthorizeConnector : reconnectConnector)(name).catch(
      () => null,
    );
    setRepairing((all) => all.filter((other) => other !== name));
    if (repaired?.status === "awaiting_authorization" && shownFor.current === agentId) {
      navigate({ to: "/settings/connectors", state: { authorizeConnector: name } });
    }
  };
  return (
    <Notice
      tone="warn"
      role="status"
      action={
        <Button size="small" busy={repairing.includes(name)} onClick={repair}>
          {needsSignIn ? "Re-authorize" : "Reconnect"}
        </Button>
      }
    >
      {name} connector {needsSignIn ? "needs re-authorization" : "is offline"}
    </Notice>
  );
}

const BROKEN = ["needs_reauth", "error", "disconnected"];

const firstBroken = (
  { config }: AgentRecord,
  connectors: readonly ConnectorRecord[],
): ConnectorRecord | undefined =>
  config?.mcpServers
    ?.flatMap((server) => connectors.find(({ name }) => name === server) ?? [])
    .find(({ status }) => BROKEN.includes(status));
