import type { ConversationSummary } from "../../../shared/conversations.ts";
import { chatsByAgent } from "../../chat-state/chats-by-agent.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { isActiveAgent, useAgentsStore } from "../../hq-state/agents-store.ts";
import { useNeedsYouStore, visibleNeedsYou } from "../../hq-state/needs-you-store.ts";
import { useHqStatus } from "../../hq-state/use-gateway-status.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { deriveLiveDetail } from "../model/live-detail.ts";
import type { OfficeInput } from "../model/model.ts";
import type { Holds } from "./holds.ts";

/** The stores that the office lives from. */
export const OFFICE_SOURCES = [
  useAgentsStore,
  useChatStore,
  useNeedsYouStore,
  useWorkStore,
  useHqStatus,
] as const;

type Own = Pick<OfficeInput, "conversations" | "live" | "outcomes">;

export function readOfficeInput(own: Own): OfficeInput {
  const { conversationAuthority, gatewayOnline } = useChatStore.getState();
  const { items, snoozedUntil, loaded, error } = useNeedsYouStore.getState();
  return {
    ...own,
    agents: useAgentsStore.getState().agents,
    conversationsComplete:
      conversationAuthority !== "unresolved" && unreadAgents(own.conversations).length === 0,
    conversationAuthority,
    gatewayOnline,
    gatewayStatus: useHqStatus.getState().status,
    needsYou: {
      items: visibleNeedsYou(items, snoozedUntil),
      isRead: loaded && error === null,
    },
    work: useWorkStore.getState().byAgent,
  };
}

/** The agents of whom the list holds no chat, until theirs were read for them. */
export function unreadAgents(conversations: OfficeInput["conversations"]): readonly string[] {
  const { nextConversationCursor, agentCursors } = useChatStore.getState();
  if (nextConversationCursor === null) return [];
  const chats = chatsByAgent(conversations, null);
  return useAgentsStore
    .getState()
    .agents.filter((agent) => isActiveAgent(agent) && !chats.has(agent.id))
    .map(({ id }) => id)
    .filter((id) => !agentCursors[id] && agentCursors[id] !== null);
}

/** No list of chats has come, but neither has a reason why none would. */
export const isFirstListPending = (): boolean =>
  useChatStore.getState().conversationAuthority === "unresolved" &&
  useHqStatus.getState().status !== "unhealthy";

export const projectionOf = (conversationId: string): ConversationProjection | undefined =>
  useChatStore.getState().projections[conversationId];

/** The list's rows; of a held conversation its frames may know more than the list. */
export function authoritativeRows(held: Holds): readonly ConversationSummary[] {
  return useChatStore.getState().conversations.map((row) => {
    const live = held.has(row.id) ? projectionOf(row.id)?.conversation : undefined;
    if (!live || live.revision < row.revision) return row;
    return { ...row, status: live.status, activeTurnId: live.activeTurnId };
  });
}

export function readLiveDetails(held: Holds): OfficeInput["live"] {
  return Object.fromEntries(
    held.keys().flatMap((id) => {
      const projection = projectionOf(id);
      const detail = projection && deriveLiveDetail(projection);
      return detail ? [[id, detail]] : [];
    }),
  );
}
