import { useThreadStore } from "../../chat-state/thread-store.ts";
import { agentNamesFor } from "../../chat-state/thread-words.ts";
import { areAgentsKnown, useAgentsStore } from "../../hq-state/agents-store.ts";

/** All that the page knows about one thread. */
export function useThread(threadId: string) {
  const detail = useThreadStore(({ details }) => details[threadId]);
  const agents = useAgentsStore((state) => state.agents);
  const areKnown = useAgentsStore(areAgentsKnown);
  return {
    detail,
    agentNames: agentNamesFor(agents, !areKnown, detail?.thread),
    isMissing: useThreadStore(({ missing }) => threadId in missing),
    error: useThreadStore(({ errors }) => errors[threadId]),
    pending: useThreadStore(({ pending }) => pending[threadId]),
  };
}
