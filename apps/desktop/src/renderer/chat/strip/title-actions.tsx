import { Pencil, Trash2 } from "lucide-react";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { deleteFailure } from "../../chat-state/chat-errors.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Question } from "../../ui/question.tsx";
import type { SelectedChat } from "../selected-chat.ts";
import { TitleField } from "../title-field.tsx";
import { showFailure } from "../toasts.tsx";

/** Renames the chat in its place, and asks before it deletes it. */
export function ChatTitleActions({ chat }: { chat: SelectedChat }) {
  const [open, setOpen] = useState<"rename" | "delete" | null>(null);
  const renameButton = useRef<HTMLButtonElement>(null);
  const deleteButton = useRef<HTMLButtonElement>(null);
  const endRename = () => {
    flushSync(() => setOpen(null));
    focusIfLost(renameButton.current);
  };
  const remove = () => {
    setOpen(null);
    useChatStore
      .getState()
      .deleteConversation(chat.key)
      .catch((error) => showFailure(deleteFailure(error)));
  };

  if (open === "rename" && chat.row) {
    return (
      <TitleField chat={chat.row} label="Chat name" onClose={endRename} className="ml-1 w-56" />
    );
  }
  if (open === "delete") {
    return (
      <Question
        yes="Yes"
        no="No"
        asker={deleteButton}
        onYes={remove}
        onNo={() => setOpen(null)}
        className="ml-1"
      >
        Delete?
      </Question>
    );
  }
  return (
    <div className="flex items-center">
      <IconButton
        ref={renameButton}
        label="Rename conversation"
        disabled={chat.isLocked}
        onClick={() => setOpen("rename")}
      >
        <Pencil />
      </IconButton>
      <IconButton
        ref={deleteButton}
        label="Delete conversation"
        disabled={!chat.isDeletable}
        onClick={() => setOpen("delete")}
      >
        <Trash2 />
      </IconButton>
    </div>
  );
}
