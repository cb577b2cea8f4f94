import { Users } from "lucide-react";
import { createRef, useEffect } from "react";
import { create } from "zustand";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { subagentsEnabledFor, useAgentsStore } from "../../hq-state/agents-store.ts";
import { onHqChange } from "../../hq-state/hq-events.ts";
import { api } from "../../lib/bridge.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { ThreadPanel } from "../late-parts.ts";
import type { SelectedChat } from "../selected-chat.ts";
import { panelsOverlay, useNarrowPanels } from "../side-panels.ts";
import { SwarmPanel } from "./swarm-panel.tsx";

const useSwarmPanel = create(() => ({ isOpen: false }));
const showSwarm = (isOpen: boolean) => useSwarmPanel.setState({ isOpen });
const swarmToggle = createRef<HTMLButtonElement>();

export function closeWorkPanels(): void {
  showSwarm(false);
  useThreadStore.getState().closePanel();
}

/** The panels on what the agent does with others: its sub-agents, and a thread. */
export function WorkPanels({ chat }: { chat: SelectedChat }) {
  const isSwarmOpen = useSwarmPanel(({ isOpen }) => isOpen);
  const offersSwarm = useOffersSwarm(chat);
  const threadId = useThreadStore((state) => state.panelThreadId);
  const closeThread = useThreadStore((state) => state.closePanel);
  const isCovered = useNarrowPanels() && threadId !== null;
  useSwarmChanges(chat.agentId);

  useEffect(() => {
    if (isCovered || !offersSwarm) showSwarm(false);
  }, [isCovered, offersSwarm]);
  useEffect(() => () => showSwarm(false), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a thread is left with its chat, and so is what lies over it
  useEffect(
    () => () => {
      closeThread();
      if (panelsOverlay()) showSwarm(false);
    },
    [chat.key, closeThread],
  );

  const closeSwarm = () => {
    showSwarm(false);
    swarmToggle.current?.focus();
  };
  return (
    <>
      {isSwarmOpen && offersSwarm && <SwarmPanel onClose={closeSwarm} />}
      {threadId !== null && (
        <ThreadPanel key={threadId} threadId={threadId} onClose={closeThread} />
      )}
    </>
  );
}

export function SwarmToggle({ chat }: { chat: SelectedChat }) {
  const isOpen = useSwarmPanel((state) => state.isOpen);
  const isNarrow = useNarrowPanels();
  if (!useOffersSwarm(chat)) return null;
  const toggle = () => {
    if (isNarrow && !isOpen) useThreadStore.getState().closePanel();
    showSwarm(!isOpen);
  };
  return (
    <IconButton
      ref={swarmToggle}
      label="Toggle sub-agent panel"
      tooltip="Sub-agents"
      aria-pressed={isOpen}
      onClick={toggle}
    >
      <Users />
    </IconButton>
  );
}

function useOffersSwarm({ agentId }: SelectedChat): boolean {
  const isAllowed = useAgentsStore(({ agents }) =>
    subagentsEnabledFor(agents.find(({ id }) => id === agentId)?.config),
  );
  return useChatStore(({ subagents }) => subagents.length > 0) || isAllowed;
}

/** Reads the list again when the HQ says that it has changed, or may have unheard. */
function useSwarmChanges(agentId: string): void {
  useEffect(() => {
    const refresh = () => void useChatStore.getState().refreshSubagents();
    const stopEvents = onHqChange(["swarm:run-changed"], (told) => {
      if (!told || told.agentId === agentId) refresh();
    });
    const stopStatus = api().gatewayOnStatus((status) => {
      if (status === "healthy") refresh();
    });
    return () => {
      stopEvents();
      stopStatus();
    };
  }, [agentId]);
}
