import type { MemoryConfig, MemoryEntry, MemoryInput } from "../../shared/agents.ts";
import { api } from "../lib/bridge.ts";
import { includes } from "../lib/reuse.ts";
import { createHqStore } from "./hq-store.ts";
import { holdShownAgent, type ShownAgent } from "./shown-agent.ts";

interface Held {
  readonly memories: readonly MemoryEntry[];
  readonly config: MemoryConfig;
}

interface AgentMemoryStore extends ShownAgent, Held {
  /** The entry with its content; null when it no longer exists. */
  open(agentId: string, name: string): Promise<MemoryEntry | null>;
  /** Of `input` only what differs from the entry as it was opened: the agent may have written since. */
  put(agentId: string, opened: MemoryEntry, input: MemoryInput): Promise<void>;
  remove(agentId: string, name: string): Promise<void>;
  saveConfig(agentId: string, patch: Partial<MemoryConfig>): Promise<void>;
}

/** What one agent remembers, and whether it does so by itself. */
export const useAgentMemoryStore = createHqStore<AgentMemoryStore>((set, get) => {
  const { start, ask, recheck, change } = holdShownAgent<Held>(set, get, {
    nothing: { memories: [], config: { enabled: true, sweep: "auto" } },
    async read(agentId) {
      const [memories, config] = await Promise.all([
        api().memoryList(agentId),
        api().memoryGetConfig(agentId),
      ]);
      return { memories, config };
    },
  });
  return {
    ...start,
    async open(agentId, name) {
      const entry = await ask(agentId, () => api().memoryGet(agentId, name));
      if (!entry) recheck(agentId);
      return entry;
    },
    put(agentId, opened, input) {
      const { name } = opened;
      const changes: Partial<MemoryInput> = Object.fromEntries(
        Object.entries(input).filter(([field, value]) => value !== Reflect.get(opened, field)),
      );
      return change(
        agentId,
        async () => {
          const held = (await api().memoryGet(agentId, name)) ?? input;
          const { description, type, content = "" } = held;
          await api().memoryPut(agentId, name, { description, type, content, ...changes });
        },
        async () => includes(await api().memoryGet(agentId, name), changes),
      );
    },
    remove: (agentId, name) =>
      change(
        agentId,
        () => api().memoryRemove(agentId, name),
        async () => (await api().memoryGet(agentId, name)) === null,
      ),
    saveConfig: (agentId, patch) =>
      change(
        agentId,
        () => api().memoryUpdateConfig(agentId, patch),
        async () => {
          const now = await api().memoryGetConfig(agentId);
          return includes(now, patch) && now;
        },
        (config) => ({ config }),
      ),
  };
});
