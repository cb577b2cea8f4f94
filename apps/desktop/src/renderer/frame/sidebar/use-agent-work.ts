import { useEffect } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";

const WORK_REFRESH_MS = 60_000;

/** Keeps the listed agents' work fresh. */
export function useAgentWork(agents: readonly AgentRecord[]): void {
  // A list that was read again with the same agents is no reason to ask for their work again.
  const ids = JSON.stringify(agents.map(({ id }) => id));

  useEffect(() => {
    let isOver = false;
    // One after the other: fifty agents at once would make whatever moves on the page stumble.
    const refresh = async () => {
      for (const id of JSON.parse(ids)) if (!isOver) await useWorkStore.getState().load(id);
    };
    // Each agent takes three requests: one that comes or goes must not have all others read again.
    const { byAgent, load } = useWorkStore.getState();
    for (const id of JSON.parse(ids)) if (!byAgent[id]) load(id);
    const timer = setInterval(refresh, WORK_REFRESH_MS);
    return () => {
      isOver = true;
      clearInterval(timer);
    };
  }, [ids]);

  // Routines, wake-ups and usage change with a run, and a run shows in its chat.
  useEffect(
    () =>
      useChatStore.subscribe(({ conversations }, before) => {
        if (conversations === before.conversations) return;
        const { byAgent, refresh } = useWorkStore.getState();
        for (const id of Object.keys(byAgent)) {
          if (lastChange(conversations, id) > lastChange(before.conversations, id)) refresh(id);
        }
      }),
    [],
  );
}

const lastChange = (chats: readonly ConversationSummary[], id: string): string =>
  chats.reduce(
    (last, { agentId, updatedAt }) => (agentId === id && updatedAt > last ? updatedAt : last),
    "",
  );
