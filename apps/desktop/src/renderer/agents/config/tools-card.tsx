import { useState } from "react";
import { ToolPicker } from "../../agent-parts/tools/tool-picker.tsx";
import {
  ALL_TOOL_IDS,
  BROWSER_TOOL,
  holdsTools,
  TOOL_GROUPS,
} from "../../agent-parts/tools/tool-table.ts";
import { Checkbox } from "../../ui/checkbox.tsx";
import { Notice } from "../../ui/notice.tsx";
import type { CardPlace } from "./card-place.ts";
import { DraftCard } from "./config-card.tsx";
import { useCardDraft } from "./use-card-draft.ts";

interface ToolsCardProps {
  place: CardPlace;
  onBrowserToolEnabled: () => void;
}

export function ToolsCard({ place, onBrowserToolEnabled }: ToolsCardProps) {
  const saved = place.agent.config.tools ?? [];
  const card = useCardDraft(place, "tools", saved);
  const [wasSaved, setWasSaved] = useState(false);
  const wholeGroups = TOOL_GROUPS.filter(({ tools }) => holdsTools(saved, tools) === true);
  const holdsAll = holdsTools(card.draft, ALL_TOOL_IDS);

  const save = async () => {
    const tools = card.draft;
    if (!(await card.save({ tools }))) return;
    setWasSaved(true);
    if (tools.includes(BROWSER_TOOL) && !saved.includes(BROWSER_TOOL)) onBrowserToolEnabled();
  };
  return (
    <DraftCard
      card={card}
      title="Tools"
      summary={`${wholeGroups.length} of ${TOOL_GROUPS.length} groups enabled`}
      onSave={save}
    >
      {wasSaved && <Notice tone="warn">Tools updated — restart the agent to apply changes.</Notice>}
      <div className="border-line border-b pb-3">
        <Checkbox
          checked={holdsAll}
          onChange={() => card.edit(holdsAll === true ? [] : ALL_TOOL_IDS)}
        >
          Select all
        </Checkbox>
      </div>
      <ToolPicker tools={card.draft} onChange={card.edit} />
    </DraftCard>
  );
}
