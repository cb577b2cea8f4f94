import { FolderOpen, RotateCcw } from "lucide-react";
import type { AgentConfig } from "../../../shared/agents.ts";
import { WorkspaceField } from "../../agent-parts/workspace-field.tsx";
import { useIsLocalHq } from "../../hq-state/use-hq-capability.ts";
import { customWorkspace } from "../../hq-state/workspace.ts";
import { api } from "../../lib/api.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import type { CardPlace } from "./card-place.ts";
import { CardNote, DraftCard } from "./config-card.tsx";
import { useCardDraft } from "./use-card-draft.ts";

export function WorkspaceCard({ place }: { place: CardPlace }) {
  const { agent } = place;
  const folderOf = ({ workspace }: AgentConfig) => customWorkspace(workspace, agent.id) ?? "";
  const chosen = folderOf(agent.config);
  const card = useCardDraft(place, "workspace", folderOf);
  // Opening a missing folder makes it, and the folder of a remote HQ lies on another computer.
  const canOpen = useIsLocalHq() && chosen !== "";

  const browse = async () => {
    const folder = await api.dialogOpenDirectory().catch(() => null);
    if (folder) card.edit(folder);
  };
  const openFolder = canOpen && (
    <IconButton label="Open in Finder" onClick={() => api.openPath(chosen).catch(() => {})}>
      <FolderOpen />
    </IconButton>
  );
  const reset = (
    <IconButton label="Reset to auto-generated" onClick={() => card.edit("")}>
      <RotateCcw />
    </IconButton>
  );
  return (
    <DraftCard
      card={card}
      title="Working Directory"
      summary={chosen || "Auto-generated"}
      actions={openFolder}
      onSave={() => card.save((workspace) => ({ workspace }))}
    >
      <WorkspaceField
        labelHidden
        label="Working Directory"
        placeholder="Auto-generated"
        value={card.draft}
        onType={card.edit}
        onBrowse={browse}
        reset={reset}
      />
      <CardNote>
        The working directory for this agent's file and shell tools. Changes take effect on new
        conversations.
      </CardNote>
    </DraftCard>
  );
}
