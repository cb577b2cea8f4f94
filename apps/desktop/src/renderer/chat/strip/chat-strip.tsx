import { Pencil, Trash2 } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { MobileEffort } from "../../../shared/conversations.ts";
import { createTurns } from "../../../shared/turns.ts";
import { deleteFailure } from "../../chat-state/chat-errors.ts";
import { effortLabel } from "../../chat-state/effort.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { createHqStore, onHqSwitch } from "../../hq-state/hq-store.ts";
import { untilKnown } from "../../lib/outcome-unknown.ts";
import type { ModelOption } from "../../providers/model-options.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Question } from "../../ui/question.tsx";
import { type SelectedChat, useSelectedChat } from "../selected-chat.ts";
import { takeFocus } from "../take-focus.ts";
import { TitleField } from "../title-field.tsx";
import { showFailure, showToast } from "../toasts.tsx";
import { SwarmToggle } from "../work-panels/work-panels.tsx";
import { ContextChip } from "./context-chip.tsx";
import { computeContextStatus, latestUsageFromConversation } from "./context-usage.ts";
import { ChatEffortPicker } from "./effort-picker.tsx";
import { ChatModelPicker } from "./model-picker.tsx";
import { ChatWorkspacePicker } from "./workspace-picker.tsx";

/** Who the user talks to, and how. Its children are the toggles of the side panels. */
export function ChatStrip({ children }: { children: ReactNode }) {
  const chat = useSelectedChat();
  const agent = useAgentsStore(({ agents }) => agents.find(({ id }) => id === chat?.agentId));
  const comingModel = useComingModels((models) => models[agent?.id ?? ""]);
  const usage = useChatStore(({ projections }) => {
    const projection = chat && projections[chat.key];
    return projection && latestUsageFromConversation(projection);
  });
  if (!chat || !(chat.row || agent?.config?.model)) return null;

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
        {usage && <ContextChip {...computeContextStatus(usage, agent?.config?.model)} />}
        {agent && <ChatWorkspacePicker agent={agent} />}
      </div>
      <div className="flex shrink-0 items-center @max-[36rem]:[&_button:has(svg)]:size-7">
        {children}
        <SwarmToggle chat={chat} />
        <ChatTitleActions chat={chat} />
      </div>
    </div>
  );
}

let inTurn = createTurns();
// The next HQ doesn't wait for what the last one leaves unanswered.
onHqSwitch(() => {
  inTurn = createTurns();
});

/**
 * By agent, the model chosen last, until it is saved: of the choices that wait for their turn only
 * that one is. Whoever leaves the chat meanwhile finds it in all the agent's chats.
 */
const useComingModels = createHqStore<Readonly<Record<string, ModelOption | null>>>(() => ({}));

function changeModel(agentId: string, model: ModelOption): void {
  const isLastChoice = () => useComingModels.getState()[agentId] === model;
  useComingModels.setState({ [agentId]: model });
  void inTurn(async () => {
    if (!isLastChoice()) return;
    try {
      const changing = useAgentsStore.getState().updateAgent(agentId, { model: model.value });
      await untilKnown(changing, showFailure);
      if (isLastChoice()) showToast("change", { text: `Model changed to ${model.label}` });
    } catch (failure) {
      console.error("[Chat] Failed to update agent model:", failure);
      if (isLastChoice()) showFailure("Could not change the model. Try again.");
    }
    if (isLastChoice()) useComingModels.setState({ [agentId]: null });
  });
}

async function changeEffort({ ref }: SelectedChat, effort: MobileEffort | null): Promise<void> {
  try {
    await useChatStore.getState().setConversationEffort(ref, effort);
    showToast("change", { text: `Effort set to ${effort ? effortLabel(effort) : "default"}` });
  } catch (failure) {
    console.error("[Chat] Failed to set conversation effort:", failure);
    showFailure("Could not change the effort. Try again.");
  }
}

function ChatTitleActions({ chat }: { chat: SelectedChat }) {
  const [open, setOpen] = useState<"rename" | "delete" | null>(null);
  const renameButton = useRef<HTMLButtonElement>(null);
  const deleteButton = useRef<HTMLButtonElement>(null);
  const endRename = () => {
    flushSync(() => setOpen(null));
    takeFocus(renameButton.current);
  };
  const remove = () => {
    setOpen(null);
    useChatStore
      .getState()
      .deleteConversation(chat.ref)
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
        disabled={chat.isLocked}
        onClick={() => setOpen("delete")}
      >
        <Trash2 />
      </IconButton>
    </div>
  );
}
