import type { MemoryConfig, MemoryEntry, MemoryInput } from "../../shared/agents.ts";
import { api } from "../lib/api.ts";
import { createHqStore } from "../lib/hq-store.ts";
import { includes } from "../lib/reuse.ts";
import { holdShownAgent, type ShownAgent } from "./shown-agent.ts";

interface Held {
  readonly memories: readonly MemoryEntry[];
  readonly config: MemoryConfig;
}

interface AgentMemoryStore extends ShownAgent, Held {
  /** The entry with its content; null when it no longer exists. */
  open(agentId: string, name: string): Promise<MemoryEntry | null>;
  /** Makes the entry from what the HQ holds by then: the agent may have written or deleted it. */
  put(
    agentId: string,
    name: string,
    inputFrom: (held: MemoryInput | undefined) => MemoryInput,
  ): Promise<void>;
  remove(agentId: string, name: string): Promise<void>;
  saveConfig(agentId: string, patch: Partial<MemoryConfig>): Promise<void>;
}

/** What one agent remembers, and whether it does so by itself. */
export const useAgentMemoryStore = createHqStore<AgentMemoryStore>((set, get) => {
  const { start, ask, refresh, change, remove } = holdShownAgent<Held>(set, get, {
    nothing: { memories: [], config: { enabled: true, sweep: "auto" } },
    async read(agentId) {
      const [memories, config] = await Promise.all([
        api.memoryList(agentId),
        api.memoryGetConfig(agentId),
      ]);
      return { memories, config };
    },
  });
  return {
    ...start,
    async open(agentId, name) {
      const entry = await ask(agentId, () => api.memoryGet(agentId, name));
      if (!entry) refresh(agentId);
      return entry;
    },
    async put(agentId, name, inputFrom) {
      const input = await ask(agentId, async () => {
        const held = await api.memoryGet(agentId, name);
        return inputFrom(held ? inputOf(held) : undefined);
      });
      await change(
        agentId,
        () => api.memoryPut(agentId, name, input),
        async () => includes(await api.memoryGet(agentId, name), input),
      );
    },
    remove: (agentId, name) =>
      remove(
        agentId,
        () => api.memoryRemove(agentId, name),
        async () => (await api.memoryGet(agentId, name)) === null,
      ),
    saveConfig: (agentId, patch) =>
      change(
        agentId,
        () => api.memoryUpdateConfig(agentId, patch),
        async () => {
          const now = await api.memoryGetConfig(agentId);
          return includes(now, patch) && now;
        },
        (config) => ({ config }),
      ),
  };
});

export const inputOf = ({ description, type, content = "" }: MemoryEntry): MemoryInput => ({
  description,
  type,
  content,
});
