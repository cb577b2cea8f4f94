import { Globe, Users } from "lucide-react";
import { createRef, useEffect } from "react";
import { create } from "zustand";
import { useHqReturn } from "../../asking/hq-return.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { isReply } from "../../chat-state/projection/replies.ts";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import { usedBrowserTool } from "../../chat-state/tool-step.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { subagentsEnabledFor, useAgentsStore } from "../../hq-state/agents-store.ts";
import { onHqChange } from "../../hq-state/hq-events.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { BrowserViewPanel } from "../browser-view/browser-view-panel.tsx";
import { ThreadPanel } from "../late-parts.ts";
import type { SelectedChat } from "../selected-chat.ts";
import { panelColumnClass, panelsOverlay, useMakeWay, useNarrowPanels } from "./panel-column.ts";
import { SwarmPanel } from "./swarm-panel.tsx";

interface OpenPanels {
  /** The chat whose agent's browser is on show. */
  readonly browserOf: ConversationKey | null;
  readonly swarm: boolean;
}

/** A thread's panel is opened from its card, and stands in the threads' store. */
const useOpenPanels = create<OpenPanels>(() => ({ browserOf: null, swarm: false }));
const show = useOpenPanels.setState;

const browserToggle = createRef<HTMLButtonElement>();
const swarmToggle = createRef<HTMLButtonElement>();

function closeBrowser(): void {
  show({ browserOf: null });
  browserToggle.current?.focus();
}

function closeSwarm(): void {
  show({ swarm: false });
  swarmToggle.current?.focus();
}

/** The agent's browser, its sub-agents, and a thread with another agent. */
export function SidePanels({ chat }: { chat: SelectedChat }) {
  const { browserOf, swarm } = useOpenPanels();
  const threadId = useThreadStore((state) => state.panelThreadId);
  const closeThread = useThreadStore((state) => state.closePanel);
  const offersSwarm = useOffersSwarm(chat);
  const isCovered = useNarrowPanels() && threadId !== null;
  const showsBrowser = browserOf === chat.key;
  const column = useMakeWay(() => {
    show({ browserOf: null, swarm: false });
    closeThread();
  });
  useSwarmChanges(chat.agentId);

  useEffect(() => {
    if (isCovered || !offersSwarm) show({ swarm: false });
  }, [isCovered, offersSwarm]);
  useEffect(() => () => show({ swarm: false }), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: they are left with their chat, and so is what lies over it
  useEffect(
    () => () => {
      closeThread();
      show({ browserOf: null, ...(panelsOverlay() && { swarm: false }) });
    },
    [chat.key, closeThread],
  );

  return (
    <div ref={column} className={panelColumnClass(showsBrowser)}>
      {showsBrowser && <BrowserViewPanel chat={chat.key} onClose={closeBrowser} />}
      {swarm && offersSwarm && <SwarmPanel onClose={closeSwarm} />}
      {threadId !== null && (
        <ThreadPanel key={threadId} threadId={threadId} onClose={closeThread} />
      )}
    </div>
  );
}

/** Only in a chat whose agent has, or had, a browser. */
export function BrowserToggle({ chat: { key } }: { chat: SelectedChat }) {
  const isOpen = useOpenPanels(({ browserOf }) => browserOf === key);
  const isOffered = useChatStore(
    ({ browserSessions, projections }) =>
      browserSessions[key] ||
      projections[key]?.messages
        .values()
        .some((message) => isReply(message) && usedBrowserTool(message.content.events)),
  );
  if (!isOffered) return null;
  return (
    <IconButton
      ref={browserToggle}
      label="View browser"
      aria-pressed={isOpen}
      onClick={() => show({ browserOf: isOpen ? null : key })}
    >
      <Globe />
    </IconButton>
  );
}

export function SwarmToggle({ chat }: { chat: SelectedChat }) {
  const isOpen = useOpenPanels((state) => state.swarm);
  const isNarrow = useNarrowPanels();
  if (!useOffersSwarm(chat)) return null;
  const toggle = () => {
    if (isNarrow && !isOpen) useThreadStore.getState().closePanel();
    show({ swarm: !isOpen });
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
  const { refreshSubagents } = useChatStore.getState();
  useHqReturn(true, refreshSubagents);
  useEffect(
    () =>
      onHqChange(["swarm:run-changed"], (told) => {
        if (!told || told.agentId === agentId) void refreshSubagents();
      }),
    [agentId, refreshSubagents],
  );
}
