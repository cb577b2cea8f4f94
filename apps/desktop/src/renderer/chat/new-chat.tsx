import { DeskInTheEvening } from "../ui/pixel-scenes.tsx";
import { type SelectedChat, useAgentName } from "./selected-chat.ts";

/** A chat in which nobody has written yet. */
export function NewChat({ chat }: { chat: SelectedChat }) {
  const name = useAgentName(chat);
  return (
    <div className="m-auto flex animate-appear flex-col items-center gap-5 py-6 text-center">
      <DeskInTheEvening />
      <p className="text-ink-muted text-title">
        {chat.isEditable && name ? `What can ${name} do for you?` : "No messages yet."}
      </p>
    </div>
  );
}
