import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import type { MessageStatus } from "../../shared/conversations.ts";
import { textOf } from "../../shared/records.ts";

/** What a routine answers that reports only news and has none. */
export const isQuietReply = (text: string): boolean => /^no update\.?$/i.test(text.trim());

/** A reply with something in it, or one that failed. */
export const isNews = (reply: {
  readonly status: MessageStatus;
  readonly events: readonly MobileAgentEvent[];
}): boolean => reply.status === "failed" || !isQuietReply(lastWord(reply.events));

/** What an agent says in the end, without what it said between its steps if the HQ tells them apart. */
export function lastWord(events: readonly MobileAgentEvent[]): string {
  const response = events.findLast(({ type }) => type === "response");
  return typeof response?.content === "string"
    ? response.content
    : events.map(({ type, text }) => (type === "text_delta" ? textOf(text) : "")).join("");
}
