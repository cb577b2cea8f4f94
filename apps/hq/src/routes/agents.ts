import type { AgentConfig, AgentPatch } from "../../../desktop/src/shared/agents.ts";
import type { Routes } from "../http/routes.ts";
import type { AgentStore } from "../store/agent-store.ts";
import { text } from "./fields.ts";

export function agentRoutes(
  agents: AgentStore,
  onNamed: (agentId: string, name: string) => void,
  onRemoved: (agentId: string) => void,
): Routes {
  return {
    "GET /agents": () => agents.list(),
    "POST /agents": ({ body }) => {
      const { name: _name, ...config } = body;
      return agents.create(text(body, "name"), config as AgentConfig);
    },
    "GET /agents/:id": ({ params: [id = ""] }) => agents.get(id),
    "PUT /agents/:id": ({ params: [id = ""], body }) => {
      const agent = agents.update(id, body as AgentPatch);
      if ("name" in body) onNamed(id, agent.name);
      return agent;
    },
    "DELETE /agents/:id": ({ params: [id = ""] }) => {
      agents.remove(id);
      onRemoved(id);
    },
    "POST /agents/:id/disable": ({ params: [id = ""] }) => agents.setStatus(id, "disabled"),
    "POST /agents/:id/enable": ({ params: [id = ""] }) => agents.setStatus(id, "active"),
    "POST /agents/:id/conversation-title": ({ params: [id = ""], body }) => {
      agents.get(id);
      return { title: titleOf(text(body, "text")) };
    },
  };
}

/** The first words of what was asked. */
function titleOf(message: string): string {
  const words = message
    .replace(/[#*`_>/]/g, " ")
    .trim()
    .split(/\s+/)
    .slice(0, 6);
  const title = words.join(" ").replace(/[.,:;!?]+$/, "") || "New topic";
  return title.charAt(0).toUpperCase() + title.slice(1);
}
