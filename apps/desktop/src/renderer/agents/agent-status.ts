/*
 * Turns the state of an agent's connectors into one short line of trouble for display, and names
 * the actions that can be taken on an agent.
 */
import type { AgentRecord } from "../../shared/agents.ts";
import type { ConnectorRecord, ConnectorStatus } from "../../shared/integrations.ts";
import { isActiveAgent } from "../hq-state/agents-store.ts";

const TROUBLES: Partial<Record<ConnectorStatus, string>> = {
  needs_reauth: "needs re-authorization",
  error: "connector offline",
  disconnected: "connector disconnected",
};

/** What is wrong with the first of a running agent's connectors that is in trouble. */
export function mcpIssueText(
  agent: AgentRecord,
  connectors: readonly Pick<ConnectorRecord, "name" | "status">[],
): string | null {
  if (!isActiveAgent(agent)) return null;
  // The agent's own order decides which trouble is told, and a name without a connector is passed
  // over. With "mail" connected and "files" in error, the text is "files connector offline".
  for (const name of agent.config?.mcpServers ?? []) {
    const connector = connectors.find((one) => one.name === name);
    const trouble = connector && TROUBLES[connector.status];
    if (trouble) return `${name} ${trouble}`;
  }
  return null;
}

export type AgentAction = "enable" | "disable" | "remove" | "rename";
