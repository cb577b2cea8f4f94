import { Archive, ArchiveRestore, Ellipsis, Pencil, Trash2 } from "lucide-react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { archiveBlockReason, canRestore } from "../../chat-state/archive.ts";
import { hasPendingWakeUp, useWorkStore } from "../../hq-state/work-store.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { DropdownMenu, type MenuEntry } from "../../ui/menu.tsx";
import { archiveChat, askToDelete, openNameField, restoreChat, useChatRows } from "./chat-rows.ts";

interface ChatRowActionsProps {
  chat: ConversationSummary;
  archiveSupported: boolean;
}

export function ChatRowActions({ chat, archiveSupported }: ChatRowActionsProps) {
  const willWakeUp = useWorkStore((state) => hasPendingWakeUp(state, chat));
  const blocked = archiveBlockReason(chat, willWakeUp);
  const archived = chat.status === "archived";
  const canArchive = archiveSupported && !archived;
  const canComeBack = archiveSupported && canRestore(chat);

  const archive: MenuEntry = {
    label: "Archive chat",
    icon: <Archive />,
    hint: "⌘⇧A",
    unavailable: blocked,
    onSelect: () => archiveChat(chat, "menu"),
  };
  const restore: MenuEntry = {
    label: "Restore chat",
    icon: <ArchiveRestore />,
    onSelect: () => restoreChat(chat, "menu"),
  };
  const rename: MenuEntry = {
    label: "Rename",
    icon: <Pencil />,
    onSelect: () => openNameField(chat),
  };
  const remove: MenuEntry = {
    label: "Delete…",
    icon: <Trash2 />,
    danger: true,
    onSelect: () => askToDelete(chat),
  };
  const entries = [
    ...(canArchive ? [archive] : []),
    ...(canComeBack ? [restore] : []),
    ...(archived ? [] : [rename]),
    remove,
  ];

  return (
    <div className="absolute inset-y-0 right-1 flex items-center opacity-0 row-active:opacity-100">
      {canArchive && (
        <IconButton
          label="Archive chat"
          tooltip={blocked ?? "Archive chat"}
          aria-description={blocked ?? undefined}
          aria-disabled={blocked !== null}
          size="small"
          onClick={() => blocked === null && archiveChat(chat, "sidebar_button")}
        >
          <Archive />
        </IconButton>
      )}
      {canComeBack && (
        <IconButton
          label="Restore chat"
          size="small"
          onClick={() => restoreChat(chat, "sidebar_button")}
        >
          <ArchiveRestore />
        </IconButton>
      )}
      <DropdownMenu
        entries={entries}
        label={`${chat.title} actions`}
        onOpenChange={(isOpen) => useChatRows.setState({ menu: isOpen ? chat.id : null })}
      >
        <IconButton label={`More for ${chat.title}`} tooltip="More" size="small">
          <Ellipsis />
        </IconButton>
      </DropdownMenu>
    </div>
  );
}
