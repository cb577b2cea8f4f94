import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import type { AgentConfig, AgentPatch, ConfiguredAgent } from "@orvanta/desktop/shared/agents.ts";
import { DEFAULT_MODEL, effortLevelsOf } from "../catalogue/models.ts";
import { conflict, found, invalid } from "../failure.ts";
import { failLost } from "./own-file.ts";
import { replaceJson } from "./replace-file.ts";

export type AgentStore = ReturnType<typeof createAgentStore>;

const NEW_CONFIG: Required<Omit<AgentConfig, "workspace">> = {
  model: DEFAULT_MODEL,
  fallbackModels: [],
  systemPrompt: "You are a helpful assistant.",
  tools: ["read", "ls", "find", "grep", "write", "edit", "bash", "web_search", "web_fetch"],
  mcpServers: [],
  plugins: null,
  providers: null,
  swarm: {},
  subagents: { enabled: true },
  messaging: { send: true, receive: true },
};

/** The agents stand in "agents.json", a list that people and other tools can read. */
export function createAgentStore(
  dataDir: string,
  onEvent: (type: string) => void,
  onLost = failLost,
) {
  const path = join(dataDir, "agents.json");
  // One that another program holds for a moment is no missing one: it can be seen, and not read.
  const readText = () =>
    statSync(path, { throwIfNoEntry: false }) ? readFileSync(path, "utf8") : "";
  let text = readText();
  let agents: readonly ConfiguredAgent[] = text ? JSON.parse(text) : [];

  /** When a backup has replaced the list, the next change would overwrite it. */
  const assertOwn = () => {
    if (readText() !== text) onLost(path);
  };

  const save = (next: readonly ConfiguredAgent[], event: string) => {
    assertOwn();
    replaceJson(path, next);
    text = readText();
    agents = next;
    onEvent(event);
  };

  const get = (id: string): ConfiguredAgent =>
    found(
      agents.find((one) => one.id === id),
      "The agent",
    );

  const replace = (agent: ConfiguredAgent): ConfiguredAgent => {
    const next = agents.map((one) => (one.id === agent.id ? agent : one));
    save(next, "agent:config-changed");
    return agent;
  };

  const freeName = (name: string, own?: string): string => {
    const wanted = name.trim();
    if (!wanted) throw invalid("An agent needs a name.");
    const taken = agents.some(
      (agent) => agent.id !== own && agent.name.toLowerCase() === wanted.toLowerCase(),
    );
    if (taken) throw conflict(`An agent named "${wanted}" already exists.`);
    return wanted;
  };

  /** An agent without a chosen folder works in one of its own. */
  const configured = (id: string, config: AgentConfig) => {
    // The spaces at its end belong to a folder's name.
    if (config.workspace?.trim()) return { ...NEW_CONFIG, ...config };
    const workspace = join(dataDir, "workspaces", id);
    mkdirSync(workspace, { recursive: true });
    return { ...NEW_CONFIG, ...config, workspace };
  };

  const create = (wanted: string, given: AgentConfig): ConfiguredAgent => {
    const id = randomUUID();
    const name = freeName(wanted);
    const config = configured(id, given);
    const agent: ConfiguredAgent = {
      id,
      name,
      status: "active",
      registeredAt: new Date().toISOString(),
      effortLevels: effortLevelsOf(config.model),
      config,
    };
    save([...agents, agent], "agent:registered");
    return agent;
  };

  const firstAgent = process.env.ORVANTA_HQ_FIRST_AGENT;
  if (!text && firstAgent) create(firstAgent, {});

  return {
    assertOwn,
    list: () => agents,
    get,
    find: (id: string) => agents.find((one) => one.id === id),
    create,
    update(id: string, { name, ...patch }: AgentPatch): ConfiguredAgent {
      const agent = get(id);
      const config = configured(id, { ...agent.config, ...patch });
      return replace({
        ...agent,
        name: name === undefined ? agent.name : freeName(name, id),
        effortLevels: effortLevelsOf(config.model),
        config,
      });
    },
    setStatus: (id: string, status: ConfiguredAgent["status"]) => replace({ ...get(id), status }),
    remove(id: string) {
      get(id);
      const next = agents.filter((agent) => agent.id !== id);
      save(next, "agent:removed");
    },
  };
}
