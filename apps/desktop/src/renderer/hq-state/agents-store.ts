import type {
  AgentConfig,
  AgentCreateRequest,
  AgentPatch,
  AgentRecord,
} from "../../shared/agents.ts";
import { forgetDrafts } from "../drafts/drafts.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { includes } from "../lib/reuse.ts";
import { track } from "../lib/usage.ts";
import { onHqChange } from "./hq-events.ts";
import { holdList } from "./hq-list.ts";
import { settle } from "./settle.ts";
import { customWorkspace } from "./workspace.ts";

const UNREAD = {
  /** In the HQ's order. */
  agents: [] as readonly AgentRecord[],
  /** A read is running, or none has ended yet. */
  loading: true,
  error: null as string | null,
};
type Agents = Readonly<typeof UNREAD>;

/** Hears that an agent came, went or was changed, also elsewhere. */
export const onAgentsChange = (listener: () => void): (() => void) =>
  onHqChange(["agent:config-changed", "agent:registered", "agent:removed"], listener);

/** Its changes reject with the bridge's error; the list then stays as it is. */
export const useAgentsStore = createHqStoreWith(UNREAD, (set, get) => {
  const { load, refresh, change, remove, rewrite } = holdList<AgentRecord>({
    read: () => api.agentsList(),
    held: () => get().agents,
    show: ({ items, ...state }) => set({ ...state, ...(items && { agents: items }) }),
  });

  const update = (id: string, patch: AgentPatch) => ({
    send: () => api.agentsUpdate(id, patch),
    find: (agents: readonly AgentRecord[]) =>
      agents.find((agent) => agent.id === id && holds(agent, patch)),
    apply: (agents: readonly AgentRecord[], saved: AgentRecord) =>
      agents.map((agent) => (agent.id === id ? saved : agent)),
  });

  const setStatus = (id: string, status: "active" | "disabled", send: () => Promise<void>) =>
    change({
      send,
      // One that is on may also be listed as "registered".
      find: (agents) =>
        agents.some((agent) => agent.id === id && isActiveAgent(agent) === (status === "active")),
      apply: (agents) => agents.map((agent) => (agent.id === id ? { ...agent, status } : agent)),
    });

  return {
    loadAgents: load,
    refreshAgents: refresh,

    async createAgent(agent: AgentCreateRequest): Promise<AgentRecord> {
      const before = new Set(get().agents.map(({ id }) => id));
      const created = await settle(
        () => api.agentsCreate(agent),
        async () =>
          (await api.agentsList()).find(({ id, name }) => name === agent.name && !before.has(id)),
      );
      track("agent_created");
      return created;
    },
    async updateAgent(id: string, patch: AgentPatch): Promise<void> {
      await change(update(id, patch));
    },
    /** For a patch that sends a whole list back: it is made from the agent as it stands by then. */
    rewriteAgent: (id: string, patchFor: (agent: AgentRecord) => AgentPatch): Promise<void> =>
      rewrite(id, async (agents) => {
        const agent = agents.find((one) => one.id === id);
        if (!agent) throw new Error("This agent no longer exists.");
        await change(update(id, patchFor(agent)));
      }),
    async removeAgent(id: string): Promise<void> {
      await remove(
        () => api.agentsRemove(id),
        (agent) => agent.id === id,
      );
      track("agent_deleted");
      forgetDrafts((owner) => owner === `agent:${id}`);
    },
    disableAgent: (id: string) => setStatus(id, "disabled", () => api.agentsDisable(id)),
    enableAgent: (id: string) => setStatus(id, "active", () => api.agentsEnable(id)),
  };
});

function holds({ id, name, config }: AgentRecord, patch: AgentPatch): boolean {
  const { name: newName = name, workspace = config?.workspace, ...rest } = patch;
  // Where none was chosen the HQ names the folder that it made.
  const hasFolder = customWorkspace(workspace, id) === customWorkspace(config?.workspace, id);
  // These are left out, or null, where all are meant.
  const scope = { plugins: null, providers: null };
  return newName === name && hasFolder && includes({ ...scope, ...config }, rest);
}

/** A disabled agent keeps its chats and takes no new ones. */
export const isActiveAgent = ({ status }: Pick<AgentRecord, "status">): boolean =>
  status === "active" || status === "registered";

/** A newer HQ may know further states, which are called by their own names. */
export function agentStatusLabel(agent: Pick<AgentRecord, "status">): string {
  if (isActiveAgent(agent)) return "Active";
  return agent.status === "disabled" ? "Disabled" : agent.status;
}

/** The agent, if it is disabled: what stands still with it says so. */
export const useDisabledAgent = (id: string): AgentRecord | undefined =>
  useAgentsStore(({ agents }) =>
    agents.find((agent) => agent.id === id && agent.status === "disabled"),
  );

/**
 * The agent's name by now, for what was stored with an older one: a chat is not read again because
 * its agent was renamed. What a removed agent has left keeps the name that stands there.
 */
export const currentAgentName = (
  { agents }: Pick<Agents, "agents">,
  stored: { readonly agentId: string; readonly agentName: string },
): string => agents.find(({ id }) => id === stored.agentId)?.name ?? stored.agentName;

/** What a list of agents shows; "stale" is an older list after a failed read. */
export function agentListStatus({
  agents,
  loading,
  error,
}: Agents): "ready" | "stale" | "loading" | "empty" | "failed" {
  if (agents.length > 0) return error === null ? "ready" : "stale";
  if (loading) return "loading";
  return error === null ? "empty" : "failed";
}

/** Only a list that was read can show that an agent is missing. */
export const areAgentsKnown = (state: Agents): boolean =>
  ["ready", "empty"].includes(agentListStatus(state));

/** Whether the agent may start sub-agents; HQs before the setting's own place kept it under "swarm". */
export function subagentsEnabledFor(config: AgentConfig | null | undefined): boolean {
  if (!config) return false;
  const inherited = config.swarm?.enabled;
  return config.subagents?.enabled ?? (typeof inherited === "boolean" ? inherited : true);
}
