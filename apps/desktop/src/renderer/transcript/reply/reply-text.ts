import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { isRecord } from "../../../shared/records.ts";
import { inThousands } from "../../chat-state/subagent-words.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import { textOf } from "./reply-part.ts";

/** A reply's text for the clipboard: the agent's final word, or else all that it wrote. */
export function extractTextFromEvents(events: readonly MobileAgentEvent[]): string {
  const response = events.findLast(({ type }) => type === "response");
  if (typeof response?.content === "string") return response.content;
  return events.map(({ type, text }) => (type === "text_delta" ? textOf(text) : "")).join("");
}

/** The token counts of one answer of the model, under one of two spellings. */
export type TokenUsage = Readonly<Record<string, unknown>>;

export const extractUsage = memoByIdentity(
  (events: readonly MobileAgentEvent[]): TokenUsage | undefined => {
    const answer = events.findLast(({ type, usage }) => type === "response" && isRecord(usage));
    return isRecord(answer?.usage) ? answer.usage : undefined;
  },
);

/** The tokens of a reply, as "15.3k in · 640 out"; null when the HQ didn't count them. */
export function tokenCounts(events: readonly MobileAgentEvent[]): string | null {
  const usage = extractUsage(events) ?? {};
  const counts = [
    formatCount(usage.inputTokens ?? usage.input_tokens, "in"),
    formatCount(usage.outputTokens ?? usage.output_tokens, "out"),
  ];
  return counts.filter(Boolean).join(" · ") || null;
}

function formatCount(count: unknown, direction: string): string | null {
  if (typeof count !== "number") return null;
  return `${inThousands(count)} ${direction}`;
}
