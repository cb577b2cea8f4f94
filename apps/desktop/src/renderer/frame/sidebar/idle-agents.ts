import { parseJson } from "../../../shared/json.ts";
import { isRecord } from "../../../shared/records.ts";
import { isUnfinishedGoal } from "../../chat-state/goal-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { type AgentWork, useWorkStore } from "../../hq-state/work-store.ts";
import { withoutKey } from "../../lib/without.ts";

const STORAGE_KEY = "orvanta.sidebar.idle-agents";
const TRUSTED_MS = 7 * 86_400_000;

/**
 * When an agent was found without any work of its own, kept from one start to the next. What it
 * takes up by itself shows in its chats, so a start needn't ask at once for all that lie idle.
 */
let idleSince: Readonly<Record<string, string>> | undefined;

/** The agent had no work of its own, and no chat tells of any since. */
export function isLikelyIdle(agentId: string): boolean {
  idleSince ??= read();
  const since = idleSince[agentId];
  if (since === undefined) return false;
  return !useChatStore
    .getState()
    .conversations.some(
      (chat) =>
        chat.agentId === agentId &&
        (chat.updatedAt > since || (chat.goal && isUnfinishedGoal(chat.goal))),
    );
}

/** To be called when the agent's work has just been read. */
export function rememberIfIdle(agentId: string): void {
  const { byAgent, errors } = useWorkStore.getState();
  const work = byAgent[agentId];
  if (!work || errors[agentId] || !hasNoWork(work)) return;
  save({ ...(idleSince ?? read()), [agentId]: new Date().toISOString() });
}

// Wherever the user gives an agent work.
useWorkStore.subscribe(({ byAgent }, { byAgent: before }) => {
  for (const [id, work] of Object.entries(byAgent)) {
    if (work === before[id] || hasNoWork(work)) continue;
    idleSince ??= read();
    if (id in idleSince) save(withoutKey(idleSince, id));
  }
});

const hasNoWork = ({ autonomy, routines }: AgentWork): boolean =>
  !autonomy?.limitReached && routines.every(({ state }) => state !== "active");

function save(idle: Readonly<Record<string, string>>): void {
  idleSince = idle;
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(idle));
  } catch {
    // The next start asks for all that it shows.
  }
}

/** Without those that are too old, among them the agents that are gone. */
function read(): Readonly<Record<string, string>> {
  try {
    const saved = parseJson(localStorage.getItem(STORAGE_KEY));
    const oldest = new Date(Date.now() - TRUSTED_MS).toISOString();
    return Object.fromEntries(
      Object.entries(isRecord(saved) ? saved : {}).filter(
        (entry): entry is [string, string] => typeof entry[1] === "string" && entry[1] > oldest,
      ),
    );
  } catch {
    return {};
  }
}
