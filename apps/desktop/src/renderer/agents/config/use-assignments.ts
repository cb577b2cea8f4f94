import { useState } from "react";
import type { ConfiguredAgent } from "../../../shared/agents.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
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
 * A list of an agent's that is saved at every change. The HQ takes whole lists, so each change is
 * laid over what the HQ holds by then: a refusal takes back only its own.
 */
export function useAssignments(agent: ConfiguredAgent, field: ScopeField): Assignments {
  const [pending, setPending] = useState<readonly Change[]>([]);
  const [error, setError] = useRefusal(`${agent.name} could not be changed`);

  // An empty list of plugins or providers would allow none at all.
  const apply = (list: List, { entry, assigns }: Change): List => {
    const others = (list ?? []).filter((held) => held !== entry);
    if (assigns) return [...others, entry];
    return others.length > 0 || field === "mcpServers" ? others : null;
  };

  async function persist(change: Change) {
    try {
      await useAgentsStore.getState().rewriteAgent(agent.id, ({ config }) => ({
        [field]: apply(config?.[field] ?? null, change),
      }));
    } catch (failure) {
      setError(saveFailure(failure), ipcErrorMessage(failure));
    }
    setPending((changes) => changes.filter((waiting) => waiting !== change));
  }

  return {
    list: pending.reduce(apply, agent.config[field] ?? null),
    error,
    change(change) {
      setError(null);
      setPending((changes) => [...changes, change]);
      persist(change);
    },
  };
}
