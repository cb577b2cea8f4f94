import type { NeedsYouItem } from "../../shared/work.ts";
import { cardTitle } from "../agents/inbox/inbox-words.ts";
import { isBack, useOutbox } from "../chat/outbox/outbox.ts";
import { rowOf } from "../chat-state/chat-store/summaries.ts";
import { isPutAway } from "../chat-state/chats-by-agent.ts";
import { seenChatKey } from "../chat-state/coming-chat.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { currentAgentName, useAgentsStore } from "../hq-state/agents-store.ts";
import { useNeedsYouStore, visibleNeedsYou } from "../hq-state/needs-you-store.ts";
import { say } from "../lib/say.ts";
import { truncateText } from "../words/truncate-text.ts";

/** What comes elsewhere than in the chat on show, where eyes see a number or a dot in the sidebar. */
export function sayWhatWaits(): () => void {
  const endings = [sayWhoNeedsYou(), sayWhoHasAnswered(), sayWhatCameBack()];
  return () => {
    for (const end of endings) end();
  };
}

/** By then the chat on show has said itself what its agent asks, and in more words. */
const CHAT_FIRST_MS = 1000;

function sayWhoNeedsYou(): () => void {
  const waiting = () => {
    const { items, snoozedUntil } = useNeedsYouStore.getState();
    return visibleNeedsYou(items, snoozedUntil);
  };
  let known = new Set(waiting().map(({ id }) => id));
  return useNeedsYouStore.subscribe((_, before) => {
    const news = waiting().filter(({ id }) => !known.has(id));
    known = new Set(waiting().map(({ id }) => id));
    // What had come before the start stands there.
    if (before.available && news.length > 0) setTimeout(() => sayNeeds(news), CHAT_FIRST_MS);
  });
}

function sayNeeds(items: readonly NeedsYouItem[]): void {
  // Its roster tells who newly needs the user.
  if (location.hash.startsWith("#/office")) return;
  const seen = seenChatKey(useChatStore.getState());
  const [item, ...others] = items.filter(
    ({ kind, conversationId }) =>
      conversationId !== seen || (kind !== "question" && kind !== "confirm_action"),
  );
  if (!item) return;
  const agentName = currentAgentName(useAgentsStore.getState(), item);
  const title = cardTitle(item);
  if (others.length > 0) say(`Needs you, ${others.length + 1} items.`);
  else say(title.includes(agentName) ? title : `${agentName} needs you: ${title}`);
}

function sayWhoHasAnswered(): () => void {
  let known = useChatStore.getState();
  return useChatStore.subscribe((state) => {
    const { conversationAuthority, unreadConversations: before } = known;
    known = state;
    // What had ended before the start stands there.
    if (conversationAuthority === "unresolved" || state.unreadConversations === before) return;
    const [chat, ...others] = [...state.unreadConversations.difference(before)]
      .flatMap((key) => rowOf(state, key) ?? [])
      .filter((row) => !isPutAway(row) && !useOutbox.getState()[row.id]?.some(isBack));
    if (!chat) return;
    const agentName = currentAgentName(useAgentsStore.getState(), chat);
    if (others.length > 0) say(`${others.length + 1} other chats have news.`);
    else say(`${agentName} has answered in another chat: ${chat.title}`);
  });
}

function sayWhatCameBack(): () => void {
  const returned = () => Object.values(useOutbox.getState()).flat().filter(isBack);
  let known = new Set(returned().map(({ id }) => id));
  return useOutbox.subscribe(() => {
    // Those that were written behind it came back with it.
    const message = returned().find(({ id }) => !known.has(id));
    known = new Set(returned().map(({ id }) => id));
    if (!message) return;
    say(`Not sent: ${truncateText(message.text, 60) || "your pictures"}. ${message.returned}`);
  });
}
