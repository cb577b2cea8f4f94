import { useThreadStore } from "../../chat-state/thread-store.ts";
import { agentNamesFor } from "../../chat-state/thread-words.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";

/** All that the page knows about one thread. */
export function useThread(threadId: string) {
  const detail = useThreadStore(({ details }) => details[threadId]);
  const agents = useAgentsStore((state) => state.agents);
  // Nobody counts as removed while the list of agents isn't known.
  const isListUnknown = useAgentsStore(({ loading, error }) => loading || error !== null);
  return {
    detail,
    agentNames: agentNamesFor(agents, isListUnknown, detail?.thread),
    isMissing: useThreadStore(({ missing }) => threadId in missing),
    error: useThreadStore(({ errors }) => errors[threadId]),
    pending: useThreadStore(({ pending }) => pending[threadId]),
  };
}
