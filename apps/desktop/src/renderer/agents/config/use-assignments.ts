import { useRef, useState } from "react";
import type { ConfiguredAgent } from "../../../shared/agents.ts";
import { type AgentsStore, useAgentsStore } from "../../hq-state/agents-store.ts";
import { useRefusal } from "../../lib/use-refusal.ts";
import { saveFailure } from "./card-place.ts";

type ScopeField = "mcpServers" | "plugins" | "providers";
type List = readonly string[] | null;

interface Change {
  readonly entry: string;
  readonly assigns: boolean;
}

export interface Assignments {
  /** With the changes that are still on their way. Null: none chosen, which for some means all. */
  readonly list: List;
  readonly error: string | null;
  change(change: Change): void;
}

/**
 * A list of an agent's that is saved at every change. The HQ takes whole lists, so the changes go
 * one after the other, each laid over what the HQ holds by then: a refusal takes back only its own.
 */
export function useAssignments(agent: ConfiguredAgent, field: ScopeField): Assignments {
  const [pending, setPending] = useState<readonly Change[]>([]);
  const [error, setError] = useRefusal();
  const queue = useRef(Promise.resolve());

  // An empty list of plugins or providers would allow none at all.
  const apply = (list: List, { entry, assigns }: Change): List => {
    const others = (list ?? []).filter((held) => held !== entry);
    if (assigns) return [...others, entry];
    return others.length > 0 || field === "mcpServers" ? others : null;
  };

  async function persistAssignment(change: Change, updateAgent: AgentsStore["updateAgent"]) {
    const { agents, updateAgent: current } = useAgentsStore.getState();
    // The rest would go to another HQ, which has built the store anew.
    if (current !== updateAgent) return;
    const config = agents.find(({ id }) => id === agent.id)?.config ?? agent.config;
    try {
      await updateAgent(agent.id, { [field]: apply(config[field] ?? null, change) });
    } catch (failure) {
      setError(saveFailure(failure));
    }
    setPending((changes) => changes.filter((waiting) => waiting !== change));
  }

  return {
    list: pending.reduce(apply, agent.config[field] ?? null),
    error,
    change(change) {
      setError(null);
      setPending((changes) => [...changes, change]);
      const { updateAgent } = useAgentsStore.getState();
      queue.current = queue.current.then(() => persistAssignment(change, updateAgent));
    },
  };
}
