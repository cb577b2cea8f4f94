import type { AgentRecord } from "../../../shared/agents.ts";
import { SearchDialog } from "./search-dialog.tsx";

interface AgentPickerProps {
  agents: readonly AgentRecord[];
  defaultAgentId: string | undefined;
  onSelect: (agentId: string) => void;
  onClose: () => void;
}

/** Begins a chat: whom with? */
export function AgentSelectionModal({
  agents,
  defaultAgentId,
  onSelect,
  onClose,
}: AgentPickerProps) {
  return (
    <SearchDialog
      title="Select agent"
      placeholder="Search agents…"
      hint="↑↓ to navigate · Enter to select · Esc to cancel"
      emptyText="No agents found."
      entries={agents.map(({ id, name }) => ({
        key: id,
        texts: [name],
        content: <span className="truncate">{name}</span>,
      }))}
      initialKey={defaultAgentId}
      onChoose={onSelect}
      onClose={onClose}
    />
  );
}
