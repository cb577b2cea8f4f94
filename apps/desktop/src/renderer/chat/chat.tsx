import { useEffect, useRef, useState } from "react";
import { readLists } from "../chat-state/read-lists.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { isActiveAgent, useAgentsStore } from "../hq-state/agents-store.ts";
import { useConnectedAccountsWatch } from "../hq-state/connected-accounts-watch.ts";
import { ProviderRepairDialog } from "../providers/provider-repair-dialog.tsx";
import { CHAT_COLUMN_CLASS } from "../ui/chat-column.ts";
import { PartBoundary } from "../ui/part-boundary.tsx";
import { Banners } from "./banners.tsx";
import { BrowserToggle, useBrowserPanel } from "./browser-view/browser-toggle.tsx";
import { BrowserViewPanel } from "./browser-view/browser-view-panel.tsx";
import { ConnectorBanner } from "./connector-banner.tsx";
import { AgentSelectionModal } from "./dialogs/agent-picker.tsx";
import { ConversationBrowser } from "./dialogs/conversation-browser.tsx";
import { EmptyChatState } from "./empty-chat.tsx";
import { loadLateParts } from "./late-parts.ts";
import { MessageBox } from "./message-box.tsx";
import { PinnedWork } from "./pinned/pinned-work.tsx";
import { FollowUpQueue } from "./queue/follow-up-queue.tsx";
import { useSelectedChat } from "./selected-chat.ts";
import { panelColumnClass, useMakeWay } from "./side-panels.ts";
import { ChatStrip } from "./strip/chat-strip.tsx";
import { TabBar } from "./tabs/tab-bar.tsx";
import { Toasts } from "./toasts.tsx";
import { Transcript } from "./transcript.tsx";
import { useChatKeys } from "./use-chat-keys.ts";
import { useChatLink } from "./use-chat-link.ts";
import { useCompactionToast } from "./use-compaction-toast.ts";
import { useFocusHome } from "./use-focus-home.ts";
import { useProviderRecovery } from "./use-provider-recovery.ts";
import { closeWorkPanels, WorkPanels } from "./work-panels/work-panels.tsx";

/** Where the user talks to the HQ's agents. */
export function Chat() {
  const chat = useSelectedChat();
  const agents = useAgentsStore((state) => state.agents).filter(isActiveAgent);
  const [dialog, setDialog] = useState<"agents" | "chats" | null>(null);
  const messageBox = useRef<HTMLTextAreaElement>(null);
  const recovery = useProviderRecovery(chat, messageBox);
  const browserPanel = useBrowserPanel(chat?.key);
  const panels = useMakeWay(() => {
    browserPanel.close();
    closeWorkPanels();
  });
  const title = useRef<HTMLHeadingElement>(null);
  const screen = useFocusHome(messageBox, title);
  const closeDialog = () => setDialog(null);

  const pickAgent = () => {
    if (agents.length > 0) setDialog("agents");
  };
  const start = (agentId: string) => {
    closeDialog();
    const { createConversation, reserveMainChatSelection } = useChatStore.getState();
    createConversation(agentId, reserveMainChatSelection()).catch((failure) =>
      console.error("[Chat] Failed to create conversation:", failure),
    );
  };

  useEffect(() => {
    void readLists();
    // Before a link reserves the selection: a reservation belongs to the screen of its moment.
    return useChatStore.getState().retainMainChatSurface();
  }, []);
  useEffect(() => {
    // The screen is drawn first.
    const timer = setTimeout(loadLateParts, 100);
    return () => clearTimeout(timer);
  }, []);
  useChatKeys({
    newChat: pickAgent,
    toggleBrowser: () => setDialog((open) => (open === "chats" ? null : "chats")),
    messageBox,
  });
  useChatLink();
  useCompactionToast();
  useConnectedAccountsWatch();

  return (
    <div ref={screen} className="contents">
      <h1 ref={title} tabIndex={-1} className="sr-only">
        {chat?.row?.title ?? "Chat"}
      </h1>
      <PartBoundary>
        <TabBar
          onBrowse={() => setDialog("chats")}
          onNewChat={agents.length > 0 ? pickAgent : null}
        />
      </PartBoundary>
      {/* The chat, and at its right the side panels. */}
      <PartBoundary shows={chat?.key}>
        <div className="relative flex min-h-0 flex-1">
          <div className="relative flex min-h-0 min-w-0 flex-1 flex-col">
            <Toasts />
            <ChatStrip key={chat?.key}>
              {chat && <BrowserToggle chatKey={chat.key} panel={browserPanel} />}
            </ChatStrip>
            <Banners messageBox={messageBox} />
            {chat ? (
              <Transcript chat={chat} recovery={recovery.controls} />
            ) : (
              <EmptyChatState agents={agents} onStart={start} />
            )}
            {/* The transcript has room for its scroll bar on both sides. */}
            <div className="@container relative flex min-h-0 flex-col px-[calc(1rem+var(--spacing-scrollbar))] pb-4 before:pointer-events-none before:absolute before:right-3 before:bottom-full before:left-0 before:h-6 before:bg-linear-to-t before:from-canvas">
              {/* In a low window the text that is being written gives up its room last. */}
              <div className={`${CHAT_COLUMN_CLASS} flex min-h-0 flex-col gap-2 *:shrink-1000`}>
                {chat && (
                  <PinnedWork key={`work ${chat.key}`} chat={chat} messageBox={messageBox} />
                )}
                {chat && <ConnectorBanner agentId={chat.agentId} />}
                {chat?.isOpen && (
                  <FollowUpQueue key={chat.key} chat={chat} messageBox={messageBox} />
                )}
                <MessageBox fieldRef={messageBox} />
              </div>
            </div>
          </div>
          <div ref={panels} className={panelColumnClass(browserPanel.isOpen)}>
            {chat && browserPanel.isOpen && (
              <BrowserViewPanel conversationRef={chat.ref} onClose={browserPanel.close} />
            )}
            {chat && <WorkPanels chat={chat} />}
          </div>
        </div>
      </PartBoundary>
      {recovery.dialog && <ProviderRepairDialog {...recovery.dialog} />}
      {dialog === "agents" && (
        <AgentSelectionModal
          agents={agents}
          defaultAgentId={chat?.agentId}
          onSelect={start}
          onClose={closeDialog}
          messageBox={messageBox}
        />
      )}
      {dialog === "chats" && <ConversationBrowser onClose={closeDialog} messageBox={messageBox} />}
    </div>
  );
}
