import { Globe } from "lucide-react";
import { type RefObject, useRef, useState } from "react";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { usedBrowserTool } from "../../chat-state/tool-step.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { IconButton } from "../../ui/icon-button.tsx";

interface BrowserPanel {
  readonly isOpen: boolean;
  readonly toggle: RefObject<HTMLButtonElement | null>;
  open(): void;
  close(): void;
}

/** Whether the live view is open. It closes when another chat is shown. */
export function useBrowserPanel(chatKey: ConversationKey | undefined): BrowserPanel {
  const [openIn, setOpenIn] = useState<ConversationKey>();
  const toggle = useRef<HTMLButtonElement>(null);
  if (openIn !== undefined && openIn !== chatKey) setOpenIn(undefined);
  return {
    isOpen: openIn !== undefined && openIn === chatKey,
    toggle,
    open: () => setOpenIn(chatKey),
    close() {
      setOpenIn(undefined);
      toggle.current?.focus();
    },
  };
}

/** Only in a chat whose agent has, or had, a browser. */
export function BrowserToggle({
  chatKey,
  panel,
}: {
  chatKey: ConversationKey;
  panel: BrowserPanel;
}) {
  const isOffered = useChatStore(
    ({ browserSessions, projections }) =>
      browserSessions[chatKey]?.open ||
      projections[chatKey]?.liveSegments.values().some(({ events }) => usedBrowserTool(events)),
  );
  if (!isOffered) return null;
  return (
    <IconButton
      ref={panel.toggle}
      label="View browser"
      aria-pressed={panel.isOpen}
      onClick={panel.isOpen ? panel.close : panel.open}
    >
      <Globe />
    </IconButton>
  );
}
