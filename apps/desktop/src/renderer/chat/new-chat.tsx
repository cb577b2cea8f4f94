import { useAgentsStore } from "../hq-state/agents-store.ts";
import { DeskInTheEvening } from "../ui/pixel-scenes.tsx";
import type { SelectedChat } from "./selected-chat.ts";

/** A chat in which nobody has written yet. */
export function NewChat({ chat }: { chat: SelectedChat }) {
  const agent = useAgentsStore(({ agents }) => agents.find(({ id }) => id === chat.agentId));
  const name = agent?.name ?? chat.row?.agentName;
  return (
    <div className="m-auto flex animate-appear flex-col items-center gap-5 py-6 text-center">
      <DeskInTheEvening />
      <p className="text-ink-muted text-title">
        {chat.isEditable && name ? `What can ${name} do for you?` : "No messages yet."}
      </p>
    </div>
  );
}
