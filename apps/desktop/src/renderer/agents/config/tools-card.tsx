import type { AgentConfig } from "../../../shared/agents.ts";
import { ToolPicker } from "../../agent-parts/tools/tool-picker.tsx";
import {
  ALL_TOOL_IDS,
  BROWSER_TOOL,
  holdsTools,
  TOOL_GROUPS,
} from "../../agent-parts/tools/tool-table.ts";
import { isActiveAgent, useAgentsStore } from "../../hq-state/agents-store.ts";
import { createHqStore } from "../../hq-state/hq-store.ts";
import { Checkbox } from "../../ui/checkbox.tsx";
import { Notice } from "../../ui/notice.tsx";
import type { CardPlace } from "./card-place.ts";
import { DraftCard } from "./config-card.tsx";
import { useCardDraft } from "./use-card-draft.ts";

/** What running agents still have, by agent, where other tools were saved since their start. */
const useToolsInUse = createHqStore<Readonly<Record<string, readonly string[] | undefined>>>(
  () => ({}),
);
useAgentsStore.subscribe(({ agents }) => {
  const inUse = useToolsInUse.getState();
  for (const agent of agents) {
    if (inUse[agent.id] && !isActiveAgent(agent)) useToolsInUse.setState({ [agent.id]: undefined });
  }
});

const toolsOf = ({ tools = [] }: AgentConfig) => tools;

interface ToolsCardProps {
  place: CardPlace;
  onBrowserToolEnabled: () => void;
}

export function ToolsCard({ place, onBrowserToolEnabled }: ToolsCardProps) {
  const { agent } = place;
  const saved = toolsOf(agent.config);
  const card = useCardDraft(place, "tools", toolsOf);
  const inUse = useToolsInUse((tools) => tools[agent.id]);
  const needsRestart = inUse && new Set(inUse).symmetricDifference(new Set(saved)).size > 0;
  const wholeGroups = TOOL_GROUPS.filter(({ tools }) => holdsTools(saved, tools) === true);
  const holdsAll = holdsTools(card.draft, ALL_TOOL_IDS);

  const save = async () => {
    const tools = card.draft;
    if (!(await card.save((tools) => ({ tools })))) return;
    if (isActiveAgent(agent)) {
      useToolsInUse.setState((before) => ({ [agent.id]: before[agent.id] ?? saved }));
    }
    if (tools.includes(BROWSER_TOOL) && !saved.includes(BROWSER_TOOL)) onBrowserToolEnabled();
  };
  return (
    <>
      <DraftCard
        card={card}
        title="Tools"
        summary={`${wholeGroups.length} of ${TOOL_GROUPS.length} groups enabled`}
        onSave={save}
      >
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
      {/* Below the card, which the save closes: until a restart the agent keeps the tools it had. */}
      {needsRestart && (
        <Notice tone="warn" role="status">
          Tools updated — restart the agent to apply changes.
        </Notice>
      )}
    </>
  );
}
