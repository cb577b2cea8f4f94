import { useEffect, useState } from "react";
import { DisabledAgentNotice } from "../agent-parts/disabled-agent-notice.tsx";
import { comingChatKey } from "../chat-state/coming-chat.ts";
import { readLists } from "../chat-state/read-lists.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { isActiveAgent, useAgentsStore } from "../hq-state/agents-store.ts";
import { useConnectedAccountsWatch } from "../hq-state/connected-accounts-watch.ts";
import { ProviderRepairDialog } from "../providers/provider-repair-dialog.tsx";
import { CHAT_COLUMN_CLASS } from "../ui/chat-column.ts";
import { PartBoundary } from "../ui/part-boundary.tsx";
import { Banners } from "./banners/banners.tsx";
import { ConnectorBanner } from "./banners/connector-banner.tsx";
import { ChatTitle } from "./chat-title.tsx";
import { MESSAGE_IMAGES } from "./composer/composer.tsx";
import { MessageBox } from "./composer/message-box.tsx";
import { EmptyChatState } from "./conversation/empty-chat.tsx";
import { ComingChat } from "./conversation/new-chat.tsx";
import { Transcript } from "./conversation/transcript.tsx";
import { AgentSelectionModal } from "./dialogs/agent-picker.tsx";
import { ConversationBrowser } from "./dialogs/conversation-browser.tsx";
import { returnHome } from "./keyboard/keyboard-home.ts";
import { useChatKeys } from "./keyboard/use-chat-keys.ts";
import { loadLateParts } from "./late-parts.ts";
import { PinnedWork } from "./pinned/pinned-work.tsx";
import { FollowUpQueue } from "./queue/follow-up-queue.tsx";
import { useProviderRecovery } from "./recovery/use-provider-recovery.ts";
import { useSelectedChat } from "./selected-chat.ts";
import { ChatStrip } from "./strip/chat-strip.tsx";
import { TabBar } from "./tabs/tab-bar.tsx";
import { Toasts } from "./toasts.tsx";
import { useChatLink } from "./use-chat-link.ts";
import { useCompactionToast } from "./use-compaction-toast.ts";
import { SidePanels } from "./work-panels/side-panels.tsx";

/** Where the user talks to the HQ's agents. */
export function Chat() {
  const selected = useSelectedChat();
  // What is typed is meant for the new chat, so the last one leaves as soon as that was asked for.
  const comingKey = useChatStore(comingChatKey);
  const chat = comingKey ? null : selected;
  const agents = useAgentsStore((state) => state.agents).filter(isActiveAgent);
  const [dialog, setDialog] = useState<"agents" | "chats" | null>(null);
  const recovery = useProviderRecovery(chat);
  const closeDialog = () => setDialog(null);

  const pickAgent = () => {
    if (agents.length > 0) setDialog("agents");
  };
  const start = (agentId: string) => {
    closeDialog();
    useChatStore
      .getState()
      .createConversation(agentId)
      .catch((failure) => console.error("[Chat] Failed to create conversation:", failure));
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
  });
  useChatLink();
  useCompactionToast();
  useConnectedAccountsWatch();

  return (
    <div ref={returnHome} className="contents">
      <ChatTitle chat={chat} comingKey={comingKey} />
      <PartBoundary>
        <TabBar
          onBrowse={() => setDialog("chats")}
          onNewChat={agents.length > 0 ? pickAgent : null}
        />
      </PartBoundary>
      {/* The chat, and at its right the side panels. */}
      <PartBoundary shows={chat?.key}>
        <div className="relative flex min-h-0 flex-1 overflow-x-clip">
          <div
            data-takes-files={MESSAGE_IMAGES}
            className="relative flex min-h-0 min-w-0 flex-1 flex-col"
          >
            <Toasts />
            {chat && <ChatStrip key={chat.key} chat={chat} />}
            <Banners chat={chat} />
            {comingKey ? (
              <ComingChat chatKey={comingKey} />
            ) : chat ? (
              <Transcript chat={chat} recovery={recovery.controls} />
            ) : (
              <EmptyChatState agents={agents} onStart={start} />
            )}
            {/* The transcript has room for its scroll bar on both sides. */}
            <div className="@container relative flex min-h-0 flex-col px-[calc(1rem+var(--spacing-scrollbar))] pb-4">
              {/* It is no "::before": while a dialog hides the page, the browser keeps what has one in its
                  accessibility tree, but not what that hangs on. For screen readers the message box
                  would be cut off afterwards, and nothing would be said that comes by itself. */}
              <div className="pointer-events-none absolute right-3 bottom-full left-0 h-6 bg-linear-to-t from-canvas" />
              {/* In a low window the text that is being written gives up its room last, and what has
                  no room above it scrolls. */}
              <div
                className={`${CHAT_COLUMN_CLASS} flex min-h-0 flex-col gap-2 *:shrink-1000 [@media(height<30rem)]:overflow-y-auto [@media(height<30rem)]:overflow-x-hidden`}
              >
                {chat && <PinnedWork key={`work ${chat.key}`} chat={chat} />}
                {chat && <DisabledAgentNotice key={`off ${chat.agentId}`} agentId={chat.agentId} />}
                {chat?.isEditable && <ConnectorBanner key={chat.agentId} agentId={chat.agentId} />}
                {chat?.isOpen && <FollowUpQueue key={chat.key} chat={chat} />}
                <MessageBox chat={chat} />
              </div>
            </div>
          </div>
          {chat && <SidePanels chat={chat} />}
        </div>
      </PartBoundary>
      {recovery.dialog && <ProviderRepairDialog {...recovery.dialog} />}
      {dialog === "agents" && (
        <AgentSelectionModal
          agents={agents}
          defaultAgentId={selected?.agentId}
          onSelect={start}
          onClose={closeDialog}
        />
      )}
      {dialog === "chats" && <ConversationBrowser onClose={closeDialog} />}
    </div>
  );
}
