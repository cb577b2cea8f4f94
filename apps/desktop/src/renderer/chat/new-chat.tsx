import { DeskInTheEvening } from "../ui/pixel-scenes.tsx";
import { Spinner } from "../ui/spinner.tsx";
import { type SelectedChat, useAgentName } from "./selected-chat.ts";

/** The HQ is still making it; its strip has its room already. */
export function ComingChat() {
  return (
    <>
      <div className="h-10 shrink-0 border-line border-b" />
      <p className="m-auto flex animate-appear-late items-center gap-2.5 p-8 text-ink-muted">
        <Spinner />
        Starting a new chat…
      </p>
    </>
  );
}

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
