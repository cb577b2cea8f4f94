import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { ReadFailure } from "../../ui/read-state.tsx";

/** Nothing while the agents could be read. */
export function AgentsReadFailure() {
  const { error, loadAgents } = useAgentsStore();
  if (error === null) return null;
  return <ReadFailure onRetry={loadAgents}>Could not load the agents. {error}</ReadFailure>;
}
