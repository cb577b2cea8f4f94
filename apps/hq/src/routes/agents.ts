import type { AgentConfig } from "@orvanta/desktop/shared/agents.ts";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { invalid } from "../failure.ts";
import type { Routes } from "../http/routes.ts";
import { oneLine } from "../lib/text.ts";
import type { AgentStore } from "../store/agent-store.ts";
import { type Body, isTexts, text } from "./fields.ts";

const LONGEST_TITLE = 50;

export function agentRoutes(
  agents: AgentStore,
  onNamed: (agentId: string, name: string) => void,
  onRemoved: (agentId: string) => void,
): Routes {
  return {
    "GET /agents": () => agents.list(),
    "POST /agents": ({ body }) => agents.create(text(body, "name"), configOf(body)),
    "GET /agents/:id": ({ params: [id] }) => agents.get(id),
    "PUT /agents/:id": ({ params: [id], body }) => {
      const agent = agents.update(id, {
        ...configOf(body),
        ...("name" in body && { name: text(body, "name") }),
      });
      if ("name" in body) onNamed(id, agent.name);
      return agent;
    },
    "DELETE /agents/:id": ({ params: [id] }) => {
      agents.remove(id);
      onRemoved(id);
    },
    "POST /agents/:id/disable": ({ params: [id] }) => agents.setStatus(id, "disabled"),
    "POST /agents/:id/enable": ({ params: [id] }) => agents.setStatus(id, "active"),
    "POST /agents/:id/conversation-title": ({ params: [id], body }) => {
      agents.get(id);
      return { title: titleOf(text(body, "text")) };
    },
  };
}

type Check = (value: unknown) => boolean;

const isText: Check = (value) => typeof value === "string";
const isSwitches: Check = (value) =>
  isRecord(value) && Object.values(value).every((one) => typeof one === "boolean");
const orNull =
  (fits: Check): Check =>
  (value) =>
    value === null || fits(value);

const CONFIG: Readonly<Record<keyof AgentConfig, Check>> = {
  workspace: orNull(isText),
  model: isText,
  fallbackModels: isTexts,
  systemPrompt: isText,
  tools: isTexts,
  mcpServers: isTexts,
  plugins: orNull(isTexts),
  providers: orNull(isTexts),
  swarm: isRecord,
  subagents: isSwitches,
  messaging: isSwitches,
};

/** The settings that a body holds. A wrong one, once stored, would spoil every list of agents. */
function configOf(body: Body): AgentConfig {
  const given = Object.entries(CONFIG).filter(([name]) => name in body);
  const wrong = given.find(([name, fits]) => !fits(body[name]));
  if (wrong) throw invalid(`"${wrong[0]}" has the wrong type.`);
  return Object.fromEntries(given.map(([name]) => [name, body[name]]));
}

/** What was asked, as far as a title goes. */
function titleOf(message: string): string {
  const words = message.replace(/^([#>*]*[/\s])+|\B\*\*|\*\*\B|`/gm, "");
  const title = oneLine(words, LONGEST_TITLE).replace(/[.,:;!?]+$/, "") || "New topic";
  return title.charAt(0).toUpperCase() + title.slice(1);
}
