import type {
  AgentConfig,
  AgentCreateRequest,
  AgentPatch,
  AgentRecord,
} from "../../shared/agents.ts";
import { api } from "../lib/bridge.ts";
import { plainError } from "../lib/ipc-error.ts";
import { reuseList } from "../lib/reuse.ts";
import { track } from "../lib/usage.ts";
import { forgetDrafts } from "./drafts.ts";
import { createHqStore } from "./hq-store.ts";

export interface AgentsStore {
  /** In the HQ's order. */
  readonly agents: readonly AgentRecord[];
  /** A read is running, or none has ended yet. */
  readonly loading: boolean;
  readonly error: string | null;
  loadAgents(): Promise<void>;
  /** The changes reject with the bridge's error; the list then stays as it is. */
  createAgent(agent: AgentCreateRequest): Promise<AgentRecord>;
  updateAgent(id: string, patch: AgentPatch): Promise<void>;
  removeAgent(id: string): Promise<void>;
  disableAgent(id: string): Promise<void>;
  enableAgent(id: string): Promise<void>;
}

export const createAgentsStore = () =>
  createHqStore<AgentsStore>((set, get) => {
    let started = 0;
    /** No read up to this one may be shown any more. */
    let settled = 0;

    /** Shows what the HQ has confirmed, even if the read that follows fails. */
    function confirm(agents: readonly AgentRecord[]): Promise<void> {
      settled = started;
      set({ agents: reuseList(get().agents, agents) });
      return get().loadAgents();
    }
    const confirmStatus = (id: string, status: AgentRecord["status"]) =>
      confirm(get().agents.map((agent) => (agent.id === id ? { ...agent, status } : agent)));

    return {
      agents: [],
      loading: true,
      error: null,

      async loadAgents() {
        started += 1;
        const own = started;
        set({ loading: true, error: null });
        try {
          const agents = await api().agentsList();
          if (own <= settled) return;
          settled = own;
          set({
            agents: reuseList(get().agents, agents),
            ...(own === started && { loading: false }),
          });
        } catch (error) {
          if (own !== started) return;
          set({ loading: false, error: plainError(error) });
        }
      },
      async createAgent(agent) {
        const created = await api().agentsCreate(agent);
        track("agent_created");
        return created;
      },
      async updateAgent(id, patch) {
        const saved = await api().agentsUpdate(id, patch);
        await confirm(get().agents.map((agent) => (agent.id === saved.id ? saved : agent)));
      },
      async removeAgent(id) {
        try {
          await api().agentsRemove(id);
        } catch (failure) {
          // The answer was lost, or someone else was faster: trying again could never succeed.
          const listed = await api()
            .agentsList()
            .catch(() => null);
          if (!listed || listed.some((agent) => agent.id === id)) throw failure;
        }
        track("agent_deleted");
        forgetDrafts((owner) => owner === `agent:${id}`);
        await confirm(get().agents.filter((agent) => agent.id !== id));
      },
      async disableAgent(id) {
        await api().agentsDisable(id);
        await confirmStatus(id, "disabled");
      },
      async enableAgent(id) {
        await api().agentsEnable(id);
        await confirmStatus(id, "active");
      },
    };
  });

export const useAgentsStore = createAgentsStore();

/** A disabled agent keeps its chats and takes no new ones. */
export const isActiveAgent = ({ status }: AgentRecord): boolean =>
  status === "active" || status === "registered";

/** What a list of agents shows; "stale" is an older list after a failed read. */
export function agentListStatus({
  agents,
  loading,
  error,
}: Pick<AgentsStore, "agents" | "loading" | "error">):
  | "ready"
  | "stale"
  | "loading"
  | "empty"
  | "failed" {
  if (agents.length > 0) return error === null ? "ready" : "stale";
  if (loading) return "loading";
  return error === null ? "empty" : "failed";
}

/** Whether the agent may start sub-agents; HQs before the setting's own place kept it under "swarm". */
export function subagentsEnabledFor(config: AgentConfig | null | undefined): boolean {
  if (!config) return false;
  const inherited = config.swarm?.enabled;
  return config.subagents?.enabled ?? (typeof inherited === "boolean" ? inherited : true);
}
