import type { MemoryConfig, MemoryEntry, MemoryInput } from "../../shared/agents.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { includes } from "../lib/reuse.ts";
import { holdShownAgent, NOBODY } from "./shown-agent.ts";

const NOTHING = {
  memories: [] as readonly MemoryEntry[],
  config: { enabled: true, sweep: "auto" } as MemoryConfig,
};

/** What one agent remembers, and whether it does so by itself. */
export const useAgentMemoryStore = createHqStoreWith({ ...NOBODY, ...NOTHING }, (set, get) => {
  const holding = holdShownAgent(set, get, NOTHING, async (agentId) => {
    const [memories, config] = await Promise.all([
      api.memoryList(agentId),
      api.memoryGetConfig(agentId),
    ]);
    return { memories, config };
  });
  const { common, ask, refresh, change, remove } = holding;
  return {
    ...common,
    /** The entry with its content; null when it no longer exists. */
    async open(agentId: string, name: string): Promise<MemoryEntry | null> {
      const entry = await ask(agentId, () => api.memoryGet(agentId, name));
      if (!entry) refresh(agentId);
      return entry;
    },
    /** Makes the entry from what the HQ holds by then: the agent may have written or deleted it. */
    async put(
      agentId: string,
      name: string,
      inputFrom: (held: MemoryInput | undefined) => MemoryInput,
    ): Promise<void> {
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
    remove: (agentId: string, name: string) =>
      remove(
        agentId,
        () => api.memoryRemove(agentId, name),
        async () => (await api.memoryGet(agentId, name)) === null,
      ),
    saveConfig: (agentId: string, patch: Partial<MemoryConfig>) =>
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
