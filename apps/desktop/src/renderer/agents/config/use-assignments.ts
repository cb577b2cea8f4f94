import type { AgentConfig, ConfiguredAgent } from "../../../shared/agents.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { untilKnown } from "../../asking/outcome-unknown.ts";
import { useRefusal } from "../../asking/use-refusal.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { createHqStore } from "../../lib/hq-store.ts";
import { providersOf } from "../../providers/model-chain.ts";
import { saveFailure } from "./card-place.ts";

type ScopeField = "mcpServers" | "plugins" | "providers";
type List = readonly string[] | null;

interface Change {
  readonly entry: string;
  readonly assigns: boolean;
}

/** On their way, by agent and field: a card that is left and opened again still shows them. */
const usePending = createHqStore<Readonly<Record<string, readonly Change[]>>>(() => ({}));
const NONE: readonly Change[] = [];

export type Assignments = ReturnType<typeof useAssignments>;

/**
 * A list of an agent's that is saved at every change. The HQ takes whole lists, so each change is
 * laid over what the HQ holds by then: a refusal takes back only its own.
 */
export function useAssignments(agent: ConfiguredAgent, field: ScopeField) {
  const key = `${agent.id} ${field}`;
  const pending = usePending((changes) => changes[key] ?? NONE);
  const [error, setError] = useRefusal([agent.name, "changed"]);

  const apply = (config: AgentConfig, list: List, { entry, assigns }: Change): List => {
    // The first choice among all providers must not take away those of the agent's own models.
    const implied = field === "providers" && assigns ? providersOf(config) : [];
    const others = (list ?? implied).filter((held) => held !== entry);
    if (assigns) return [...others, entry];
    // An empty list of plugins or providers would allow none at all.
    return others.length > 0 || field === "mcpServers" ? others : null;
  };

  const setPending = (next: (changes: readonly Change[]) => readonly Change[]) =>
    usePending.setState((changes) => ({ [key]: next(changes[key] ?? NONE) }));

  async function persist(change: Change) {
    try {
      const saved = useAgentsStore.getState().rewriteAgent(agent.id, ({ config }) => ({
        [field]: apply(config ?? {}, config?.[field] ?? null, change),
      }));
      // The change shows as made until the HQ has said what became of it.
      await untilKnown(saved, () => {});
    } catch (failure) {
      setError(saveFailure(failure), ipcErrorMessage(failure), failure);
    }
    setPending((changes) => changes.filter((waiting) => waiting !== change));
  }

  return {
    /** With the changes that are still on their way. Null: none chosen, which for some means all. */
    list: pending.reduce<List>(
      (list, waiting) => apply(agent.config, list, waiting),
      agent.config[field] ?? null,
    ),
    error,
    change(change: Change): void {
      setError(null);
      setPending((changes) => [...changes, change]);
      persist(change);
    },
  };
}
