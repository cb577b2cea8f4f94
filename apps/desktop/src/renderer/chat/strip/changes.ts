import type { MobileEffort } from "../../../shared/conversations.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { untilKnown } from "../../asking/outcome-unknown.ts";
import { effortLabel } from "../../chat-state/effort.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { followChange } from "../../hq-state/changes-under-way.ts";
import { createHqStore } from "../../lib/hq-store.ts";
import { withPrimary } from "../../providers/model-chain.ts";
import type { ModelOption } from "../../providers/model-options.ts";
import type { SelectedChat } from "../selected-chat.ts";
import { showFailure, showToast } from "../toasts.tsx";

/** By agent, the model chosen last, until it is saved. All the agent's chats show it meanwhile. */
export const useComingModels = createHqStore<Readonly<Record<string, ModelOption | null>>>(
  () => ({}),
);

/** What is sent next is meant for the new folder. */
export const changeFolder = (agentId: string, workspace: string): Promise<void> =>
  followChange(agentId, useAgentsStore.getState().updateAgent(agentId, { workspace }));

/** How far a choice reaches that is the agent's, though it is made above one of its chats. */
const FOR_ALL = "for all chats and routines of this agent";

export const sayFolderChanged = () => showToast("change", { text: `Folder changed, ${FOR_ALL}` });

export async function changeModel(agentId: string, chosen: ModelOption): Promise<void> {
  // The same one may be chosen again, after another.
  const model = { ...chosen };
  const isLastChoice = () => useComingModels.getState()[agentId] === model;
  useComingModels.setState({ [agentId]: model });
  try {
    const changing = useAgentsStore
      .getState()
      .rewriteAgent(agentId, ({ config }) => withPrimary(config ?? {}, model.value));
    await untilKnown(followChange(agentId, changing), showFailure);
    const text = `Model changed to ${model.label}, ${FOR_ALL}`;
    if (isLastChoice()) showToast("change", { text });
  } catch (failure) {
    console.error("[Chat] Failed to update agent model:", failure);
    if (isLastChoice()) showFailure(`Could not change the model. ${ipcErrorMessage(failure)}`);
  }
  if (isLastChoice()) useComingModels.setState({ [agentId]: null });
}

export async function changeEffort(
  { key }: SelectedChat,
  effort: MobileEffort | null,
): Promise<void> {
  try {
    await useChatStore.getState().setConversationEffort(key, effort);
    showToast("change", { text: `Effort set to ${effort ? effortLabel(effort) : "default"}` });
  } catch (failure) {
    console.error("[Chat] Failed to set conversation effort:", failure);
    showFailure("Could not change the effort. Try again.");
  }
}
