import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import type { SelectedChat } from "../selected-chat.ts";
import { BrowserToggle, SwarmToggle } from "../work-panels/side-panels.tsx";
import { changeEffort, changeModel, useComingModels } from "./changes.ts";
import { ContextChip } from "./context-chip.tsx";
import { computeContextStatus, latestUsageFromConversation } from "./context-usage.ts";
import { ChatEffortPicker } from "./effort-picker.tsx";
import { ChatModelPicker } from "./model-picker.tsx";
import { ChatTitleActions } from "./title-actions.tsx";
import { ChatWorkspacePicker } from "./workspace-picker.tsx";

const USUAL_USAGE = { inputTokens: 10_000 };

/** Who the user talks to, and how. */
export function ChatStrip({ chat }: { chat: SelectedChat }) {
  const agent = useAgentsStore(({ agents }) => agents.find(({ id }) => id === chat.agentId));
  const comingModel = useComingModels((models) => models[agent?.id ?? ""]);
  const usage = useChatStore(({ projections }) => {
    const projection = projections[chat.key];
    return projection && latestUsageFromConversation(projection);
  });
  const isLoading = useChatStore(({ projections }) => !projections[chat.key]);
  if (!chat.row && !agent?.config?.model) return null;
  // Its room is kept while the chat loads: what stands behind it would move away.
  const hasUsage = usage || (isLoading && chat.row && chat.row.lastSeq > 0);

  return (
    <div className="@container group/strip flex h-10 shrink-0 items-center border-line border-b pr-2 pl-4">
      {/* Whatever the names' length, the buttons at the end stay in the window. */}
      <div className="flex min-w-0 flex-1 items-center overflow-x-clip">
        {agent && (
          <span title={agent.name} className="mr-1.5 max-w-[16cqw] shrink-0 truncate font-medium">
            {agent.name}
          </span>
        )}
        {agent?.config?.model && (
          <ChatModelPicker
            value={agent.config.model}
            allowedProviders={agent.config.providers}
            pending={comingModel?.value ?? null}
            onChange={(model) => changeModel(agent.id, model)}
          />
        )}
        {agent && chat.row && agent.effortLevels.length > 0 && (
          <ChatEffortPicker
            chatKey={chat.key}
            value={chat.row.effort ?? null}
            levels={agent.effortLevels}
            disabled={!chat.isEditable}
            onChange={(effort) => changeEffort(chat, effort)}
          />
        )}
        {hasUsage && (
          <ContextChip
            {...computeContextStatus(usage ?? USUAL_USAGE, agent?.config?.model)}
            isLoading={!usage}
          />
        )}
        {agent && <ChatWorkspacePicker agent={agent} />}
      </div>
      <div className="flex shrink-0 items-center @max-[36rem]:[&_button:has(svg)]:size-7">
        <BrowserToggle chat={chat} />
        <SwarmToggle chat={chat} />
        <ChatTitleActions chat={chat} />
      </div>
    </div>
  );
}
