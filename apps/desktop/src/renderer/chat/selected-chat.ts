import { useShallow } from "zustand/react/shallow";
import type { ConversationStatus, ConversationSummary } from "../../shared/conversations.ts";
import { canRestore } from "../chat-state/archive.ts";
import type { ChatState } from "../chat-state/chat-store/state.ts";
import { rowOf, summaryOf } from "../chat-state/chat-store/summaries.ts";
import { isDeletable, isLocked, isWritable } from "../chat-state/chat-store/writable.ts";
import type { ConversationKey } from "../chat-state/conversation-keys.ts";
import { firstMessageOf } from "../chat-state/projection/messages.ts";
import type { ConversationProjection } from "../chat-state/projection/model.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { currentAgentName, useAgentsStore } from "../hq-state/agents-store.ts";
import { isOwnRun } from "./own-runs.ts";

/** The conversation on show, and what the user may do with it right now. */
export interface SelectedChat {
  readonly key: ConversationKey;
  /** None while the list doesn't have it. */
  readonly row: ConversationSummary | undefined;
  readonly agentId: string;
  readonly status: ConversationStatus | undefined;
  readonly activeTurnId: string | null;
  readonly canRestore: boolean;
  /** Its messages are here; without them nothing can be added to a running reply. */
  readonly isOpen: boolean;
  /** Messages can be written, also while a reply runs, and its questions answered. */
  readonly isEditable: boolean;
  /** Renaming and answering a question card have to wait. */
  readonly isLocked: boolean;
  readonly isDeletable: boolean;
  /** Somebody started the running reply on another device. */
  readonly isRemote: boolean;
}

export function selectedChat(state: ChatState): SelectedChat | null {
  const { selectedKey: key, projections, gatewayOnline } = state;
  if (!key) return null;
  const row = rowOf(state, key);
  const projection = projections[key];
  const current = summaryOf(state, key);
  const { status, activeTurnId = null } = current ?? {};
  // The frames tell first how a run stands; the row knows whether it can be reached at all.
  const chat = row && status && { ...row, status, activeTurnId };
  return {
    key,
    row,
    agentId: current?.agentId ?? "",
    status,
    activeTurnId,
    canRestore: current !== undefined && canRestore(current),
    isOpen: projection !== undefined,
    isEditable: chat !== undefined && isWritable(chat, gatewayOnline),
    isLocked: !chat || isLocked(chat, gatewayOnline),
    isDeletable: chat !== undefined && isDeletable(chat, gatewayOnline),
    isRemote:
      activeTurnId !== null && !isOwnRun(activeTurnId) && isUserRun(projection, activeTurnId),
  };
}

/** Redraws only for what it answers, not for every word of a reply. */
export const useSelectedChat = (): SelectedChat | null => useChatStore(useShallow(selectedChat));

/** The one that its agent has by now. */
export const useAgentName = ({ agentId, row }: SelectedChat): string =>
  useAgentsStore((state) => currentAgentName(state, { agentId, agentName: row?.agentName ?? "" }));

/** Routines and other agents begin runs of their own. */
function isUserRun(projection: ConversationProjection | undefined, runId: string): boolean {
  const { deliveryKind, origin = "user" } = firstMessageOf(projection, runId) ?? {};
  return deliveryKind === "normal" && origin === "user";
}
