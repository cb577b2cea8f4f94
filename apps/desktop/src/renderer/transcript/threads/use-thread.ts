/*
 * Gathers what the stores hold about one thread, and pairs it with an act function that runs an
 * action through the thread store.
 */
import type { ThreadAction } from "../../../shared/work.ts";
import { useToastIfLeft } from "../../asking/use-refusal.ts";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import { agentNamesFor } from "../../chat-state/thread-words.ts";
import { areAgentsKnown, useAgentsStore } from "../../hq-state/agents-store.ts";

const DONE: Readonly<Record<ThreadAction, string>> = {
  pause: "paused",
  resume: "resumed",
  close: "closed",
};

/** All that the page knows about one thread, and what can be done with it. */
export function useThread(threadId: string) {
  // Undefined while the store has no entry for the thread, and null for one that counts as
  // missing.
  const detail = useThreadStore(({ details }) => details[threadId]);
  const agents = useAgentsStore((state) => state.agents);
  const areKnown = useAgentsStore(areAgentsKnown);
  const sayIfLeft = useToastIfLeft();
  return {
    detail,
    agentNames: agentNamesFor(agents, !areKnown, detail?.thread),
    isMissing: detail === null,
    error: useThreadStore(({ errors }) => errors[threadId]),
    pending: useThreadStore(({ pending }) => pending[threadId]),
    async act(action: ThreadAction) {
      // A falsy answer means that there is nothing to tell, and is passed on as it is. A failed
      // "pause" gives "The thread could not be paused: " and then the reason.
      const failure = await useThreadStore.getState().act(threadId, action);
      sayIfLeft(failure && `The thread could not be ${DONE[action]}: ${failure}`);
    },
  };
}
