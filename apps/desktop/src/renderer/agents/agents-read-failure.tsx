import { useAgentsStore } from "../hq-state/agents-store.ts";
import { ReadFailure } from "../ui/read-state.tsx";

/** The list could not be read. While an older one is `stale` and still shown, that is no alarm. */
export function AgentsReadFailure({ text, stale = false }: { text: string; stale?: boolean }) {
  const error = useAgentsStore((store) => store.error);
  return (
    <ReadFailure
      tone={stale ? "warn" : "bad"}
      onRetry={() => useAgentsStore.getState().loadAgents()}
    >
      <span className="font-medium">{text}</span>
      {error && <span className="wrap-anywhere block text-small">{error}</span>}
    </ReadFailure>
  );
}
