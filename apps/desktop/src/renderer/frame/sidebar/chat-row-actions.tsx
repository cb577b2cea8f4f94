import { Archive, ArchiveRestore, Ellipsis, Pencil, Trash2 } from "lucide-react";
import type { ArchiveSource } from "../../chat-state/chat-store/state.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { DropdownMenu, type MenuEntry } from "../../ui/menu.tsx";

interface ChatRowActionsProps {
  title: string;
  /** None when the HQ can't archive, or when this chat can't come back. */
  archive?: { blocked: string | null; run: (source: ArchiveSource) => void } | undefined;
  restore?: ((source: "sidebar_button" | "menu") => void) | undefined;
  /** None for an archived chat. */
  onRename?: (() => void) | undefined;
  onDelete: () => void;
}

export function ChatRowActions({
  title,
  archive,
  restore,
  onRename,
  onDelete,
}: ChatRowActionsProps) {
  const entries: MenuEntry[] = [
    ...(archive
      ? [
          {
            label: "Archive chat",
            icon: <Archive />,
            hint: "⌘⇧A",
            unavailable: archive.blocked,
            onSelect: () => archive.run("menu"),
          },
        ]
      : []),
    ...(restore
      ? [{ label: "Restore chat", icon: <ArchiveRestore />, onSelect: () => restore("menu") }]
      : []),
    ...(onRename ? [{ label: "Rename", icon: <Pencil />, onSelect: onRename }] : []),
    { label: "Delete…", icon: <Trash2 />, danger: true, onSelect: onDelete },
  ];

  return (
    <div className="absolute inset-y-0 right-1 flex items-center opacity-0 row-active:opacity-100">
      {archive && (
        <IconButton
          label="Archive chat"
          size="small"
          tooltip={archive.blocked ?? "Archive chat"}
          aria-disabled={archive.blocked !== null}
          {...(archive.blocked ? { "aria-description": archive.blocked } : {})}
          onClick={() => archive.blocked === null && archive.run("sidebar_button")}
        >
          <Archive />
        </IconButton>
      )}
      {restore && (
        <IconButton label="Restore chat" size="small" onClick={() => restore("sidebar_button")}>
          <ArchiveRestore />
        </IconButton>
      )}
      <DropdownMenu entries={entries} label={`${title} actions`}>
        <IconButton label={`More for ${title}`} tooltip="More" size="small">
          <Ellipsis />
        </IconButton>
      </DropdownMenu>
    </div>
  );
}
