import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { isRecord } from "../../../shared/records.ts";
import { lastWord } from "../../chat-state/quiet-reply.ts";
import { inThousands } from "../../chat-state/subagent-words.ts";
import { reduceGrowing } from "../../lib/growing-lists.ts";
import { writtenTexts } from "./reply-blocks.ts";

/** A reply's text for the clipboard: the agent's final word, or else all that it wrote. */
export function extractTextFromEvents(events: readonly MobileAgentEvent[]): string {
  const written = writtenTexts(events);
  const all = written.join("");
  const word = lastWord(events);
  // The last word may be all that was written since some point, run together.
  if (!all.endsWith(word)) return word;
  let before = all.length - word.length;
  return written
    .map((text) => {
      const rest = text.slice(before).trim();
      before = Math.max(0, before - text.length);
      return rest;
    })
    .filter(Boolean)
    .join("\n\n");
}

/** The token counts of one answer of the model, under one of two spellings. */
export type TokenUsage = Readonly<Record<string, unknown>>;

export const extractUsage = reduceGrowing<MobileAgentEvent, TokenUsage | undefined>(
  (latest, { type, usage }) => (type === "response" && isRecord(usage) ? usage : latest),
  undefined,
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
