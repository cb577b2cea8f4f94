import { useAgentsStore } from "../hq-state/agents-store.ts";
import { Button } from "../ui/button.tsx";
import { Notice } from "../ui/notice.tsx";

/** The list could not be read. While an older one is `stale` and still shown, that is no alarm. */
export function AgentsReadFailure({ text, stale = false }: { text: string; stale?: boolean }) {
  const error = useAgentsStore((store) => store.error);
  const retry = (
    <Button size="small" onClick={() => useAgentsStore.getState().loadAgents()}>
      Try again
    </Button>
  );
  return (
    <Notice tone={stale ? "warn" : "bad"} role={stale ? "status" : "alert"} action={retry}>
      <span className="font-medium">{text}</span>
      {error && <span className="wrap-anywhere block text-small">{error}</span>}
    </Notice>
  );
}
