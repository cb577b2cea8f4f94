import { randomUUID } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentConfig, AgentPatch, AgentRecord } from "../../../desktop/src/shared/agents.ts";
import { MOBILE_EFFORTS } from "../../../desktop/src/shared/conversations.ts";
import { Failure, notFound } from "../failure.ts";
import { writeWhole } from "../process/running-files.ts";

export type AgentStore = ReturnType<typeof createAgentStore>;

const NEW_CONFIG: AgentConfig = {
  workspace: null,
  model: "anthropic/claude-sonnet-4.5",
  fallbackModels: [],
  systemPrompt: "You are a helpful assistant.",
  tools: ["read", "write", "edit", "bash", "grep", "find", "ls", "web_search", "web_fetch"],
  mcpServers: [],
  plugins: [],
  providers: {},
  swarm: {},
  subagents: { enabled: true },
  messaging: { send: true, receive: true },
};

/** The agents stand in "agents.json", a list that people and older tools can read. */
export function createAgentStore(dataDir: string, onEvent: (type: string) => void) {
  const path = join(dataDir, "agents.json");
  let agents: readonly AgentRecord[] = existsSync(path)
    ? JSON.parse(readFileSync(path, "utf8"))
    : [newAgent("Robin", {})];

  const save = (next: readonly AgentRecord[], event: string) => {
    writeWhole(path, next);
    agents = next;
    onEvent(event);
  };
  if (!existsSync(path)) save(agents, "agent:registered");

  const get = (id: string): AgentRecord => {
    const agent = agents.find((one) => one.id === id);
    if (!agent) throw notFound("The agent");
    return agent;
  };
  const replace = (agent: AgentRecord): AgentRecord => {
    save(
      agents.map((one) => (one.id === agent.id ? agent : one)),
      "agent:config-changed",
    );
    return agent;
  };

  return {
    list: () => agents,
    get,
    find: (id: string) => agents.find((one) => one.id === id),
    create(name: string, config: Partial<AgentConfig>): AgentRecord {
      const agent = newAgent(freeName(name), config);
      save([...agents, agent], "agent:registered");
      return agent;
    },
    update(id: string, { name, ...config }: AgentPatch): AgentRecord {
      const agent = get(id);
      return replace({
        ...agent,
        name: name === undefined || name === agent.name ? agent.name : freeName(name),
        config: { ...agent.config, ...config },
      });
    },
    setStatus: (id: string, status: AgentRecord["status"]) => replace({ ...get(id), status }),
    remove(id: string) {
      get(id);
      save(
        agents.filter((agent) => agent.id !== id),
        "agent:removed",
      );
    },
  };

  function freeName(name: string): string {
    const wanted = name.trim();
    if (!wanted) throw new Failure("validation_failed", "An agent needs a name.");
    if (agents.some((agent) => agent.name.toLowerCase() === wanted.toLowerCase())) {
      throw new Failure("validation_failed", `An agent named "${wanted}" exists already.`, {
        status: 409,
      });
    }
    return wanted;
  }
}

const newAgent = (name: string, config: Partial<AgentConfig>): AgentRecord => ({
  id: randomUUID(),
  name,
  status: "active",
  registeredAt: new Date().toISOString(),
  effortLevels: MOBILE_EFFORTS,
  config: { ...NEW_CONFIG, ...config },
});
