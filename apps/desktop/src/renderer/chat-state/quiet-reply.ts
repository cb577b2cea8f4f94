import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import { textOf } from "../../shared/records.ts";
import type { Reply } from "./projection/replies.ts";

/** What a routine answers that reports only news and has none. */
export const isQuietReply = (text: string): boolean => /^no update\.?$/i.test(text.trim());

/** A reply with something in it, or one that failed. */
export const isNews = ({ status, content }: Reply): boolean =>
  status === "failed" || !isQuietReply(lastWord(content.events));

/** What an agent says in the end, without what it said between its steps if the HQ tells them apart. */
export function lastWord(events: readonly MobileAgentEvent[]): string {
  const response = events.findLast(({ type }) => type === "response");
  return typeof response?.content === "string"
    ? response.content
    : events.map(({ type, text }) => (type === "text_delta" ? textOf(text) : "")).join("");
}
