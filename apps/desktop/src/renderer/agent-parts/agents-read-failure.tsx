import { useAgentsStore } from "../hq-state/agents-store.ts";
import { ReadFailure } from "../ui/read-state.tsx";

/**
 * Says that the list of agents could not be read; nothing while it could. While an older one is `stale`
 * and still shown, that is no alarm.
 */
export function AgentsReadFailure({ text, stale = false }: { text: string; stale?: boolean }) {
  const { error, loadAgents } = useAgentsStore();
  if (error === null) return null;
  return (
    <ReadFailure tone={stale ? "warn" : "bad"} onRetry={loadAgents}>
      <span className="font-medium">{text}</span>
      <span className="wrap-anywhere block text-small">{error}</span>
    </ReadFailure>
  );
}
