import type { AgentConfig } from "../../../shared/agents.ts";
import { ToolPicker } from "../../agent-parts/tools/tool-picker.tsx";
import {
  ALL_TOOL_IDS,
  BROWSER_TOOL,
  holdsTools,
  SHELL_TOOL,
  TOOL_GROUPS,
} from "../../agent-parts/tools/tool-table.ts";
import { draftKey, keepDraft, useDraft } from "../../drafts/drafts.ts";
import { isActiveAgent, useAgentsStore } from "../../hq-state/agents-store.ts";
import { isOpenTo, useChannelsStore } from "../../hq-state/channels-store.ts";
import { Checkbox } from "../../ui/checkbox.tsx";
import { Notice } from "../../ui/notice.tsx";
import type { CardPlace } from "./card-place.ts";
import { DraftCard } from "./config-card.tsx";
import { useCardDraft } from "./use-card-draft.ts";

/**
 * The field of what a running agent still has, where other tools were saved since its start. It runs
 * on when the application ends.
 */
const IN_USE = "tools in use";
useAgentsStore.subscribe(({ agents }) => {
  for (const agent of agents) {
    if (!isActiveAgent(agent)) keepDraft(draftKey(`agent:${agent.id}`, IN_USE), undefined);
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
  const inUse = useDraft(`agent:${agent.id}`, IN_USE, saved.toSorted());
  const openChannel = useChannelsStore(({ channels }) =>
    channels.find((channel) => isOpenTo(channel, agent.id)),
  );
  const wholeGroups = TOOL_GROUPS.filter(({ tools }) => holdsTools(saved, tools) === true);
  const holdsAll = holdsTools(card.draft, ALL_TOOL_IDS);

  const save = async () => {
    const tools = card.draft;
    if (!(await card.save((tools) => ({ tools })))) return;
    if (isActiveAgent(agent) && !inUse.isEdited) inUse.write(inUse.value);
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
      {openChannel && card.draft.includes(SHELL_TOOL) && (
        <Notice tone="warn" role="status">
          Anyone can message this agent on {openChannel.name}. With “Shell” they can make it run
          commands on your HQ's computer.
        </Notice>
      )}
      {/* Below the card, which the save closes: until a restart the agent keeps the tools it had. */}
      {inUse.isEdited && (
        <Notice tone="warn" role="status">
          Tools updated — restart the agent to apply changes.
          <span className="block">To restart it, choose Disable, then Enable.</span>
        </Notice>
      )}
    </>
  );
}
