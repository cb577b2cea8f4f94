import { compareText } from "../../../shared/compare.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { isRunning } from "../../chat-state/chats-by-agent.ts";
import type { OfficeModel } from "../model/model.ts";

const MAX_LIVE = 8;
/** A conversation that flips between running and idle isn't opened anew each time. */
const LIVE_LINGER_MS = 10_000;

/** The conversations that the office holds open, and until when; null while they are wanted. */
export type Holds = ReadonlyMap<string, number | null>;

export interface LiveApi {
  open(conversationId: string): void;
  close(conversationId: string): void;
}

export function selectLiveWanted(
  { characters }: OfficeModel,
  conversations: readonly ConversationSummary[],
): string[] {
  const agents = new Set(characters.map(({ agentId }) => agentId));
  return conversations
    .filter((chat) => (chat.kind ?? "user") === "user" && chat.status !== "deleted")
    .filter((chat) => isRunning(chat) && agents.has(chat.agentId))
    .sort((a, b) => compareText(b.updatedAt, a.updatedAt) || compareText(a.id, b.id))
    .slice(0, MAX_LIVE)
    .map(({ id }) => id);
}

export function syncLiveSubscriptions(
  wanted: readonly string[],
  held: Holds,
  now: number,
  liveApi: LiveApi,
): Holds {
  const next = new Map<string, number | null>();
  for (const [id, releaseAt] of held) {
    if (wanted.includes(id)) next.set(id, null);
    else if (releaseAt !== null && now >= releaseAt) liveApi.close(id);
    else next.set(id, releaseAt ?? now + LIVE_LINGER_MS);
  }
  for (const id of wanted.filter((id) => !held.has(id))) {
    next.set(id, null);
    liveApi.open(id);
  }
  return next;
}

export function nextRelease(held: Holds): number | null {
  const times = [...held.values()].filter((releaseAt) => releaseAt !== null);
  return times.length > 0 ? Math.min(...times) : null;
}
