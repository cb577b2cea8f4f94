import type { AgentRecord } from "../../shared/agents.ts";
import type { ThreadMessageRecord, ThreadRecord } from "../../shared/work.ts";

type Agents = readonly Pick<AgentRecord, "id" | "name">[];

export const THREAD_CLOSED_SENTENCE = "Closed by you. A new message starts a new thread.";

/** The agent's name by now; what a removed one has left keeps the name that stands there. */
export const shownAgentName = (id: string, name: string, agentNames: ReadonlyMap<string, string>) =>
  agentNames.get(id) ?? `${name} (removed)`;

/** Where a thread's message arrived, or else where it came from. */
export const chatOf = ({ toConversationId, fromConversationId }: ThreadMessageRecord) =>
  toConversationId ?? fromConversationId;

export function chatTitleFor(
  message: ThreadMessageRecord,
  chats: readonly { readonly id: string; readonly title: string }[],
): string {
  const id = chatOf(message);
  return id ? chats.find((chat) => chat.id === id)?.title || "a chat" : "a messaging app";
}

/** Why a thread is paused, and between whom it runs. */
export function threadSentence(
  { participants, pausedReason }: ThreadRecord,
  agentNames: ReadonlyMap<string, string>,
): string {
  const [first, second] = participants.map(({ agentId, agentName }) =>
    shownAgentName(agentId, agentName, agentNames),
  );
  const pair = first && second ? `between ${first} and ${second}` : "between the agents";
  switch (pausedReason) {
    case "hop_limit":
      return `Paused after 6 replies back and forth ${pair}.`;
    case "message_limit":
      return `Paused after 12 messages ${pair}.`;
    case "user":
      return "Paused by you.";
    default:
      return "Paused. Open the thread for details.";
  }
}

/** What resuming a paused thread allows. */
export function threadResumeNote({ pausedReason }: ThreadRecord): string | null {
  if (pausedReason === "hop_limit") return "Resume allows 6 more replies.";
  if (pausedReason === "message_limit") return "Resume allows 12 more messages.";
  return null;
}

/** Names by agent id. While the list loads, a thread's own agents count as present. */
export function agentNamesFor(
  agents: Agents,
  loading: boolean,
  thread?: Pick<ThreadRecord, "participants"> | null,
): ReadonlyMap<string, string> {
  const own = (loading && thread?.participants) || [];
  return new Map([
    ...own.map(({ agentId, agentName }) => [agentId, agentName] as const),
    ...agents.map(({ id, name }) => [id, name] as const),
  ]);
}
