import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { isRecord } from "../../../shared/records.ts";
import type { ConversationProjection, TimelineEntry } from "../../chat-state/projection/model.ts";
import { memoByIdentity } from "../../lib/memo.ts";

/** The token counts of one answer of the model, under one of two spellings. */
export type TokenUsage = Readonly<Record<string, unknown>>;

export interface ContextStatus {
  readonly tokensUsed: number;
  /** Where the HQ is expected to summarise the conversation. */
  readonly threshold: number;
  readonly percent: number;
}

/** What the HQ keeps free at the top of the model's context window. */
const DEFAULT_RESERVE_TOKENS = 16_384;

const COUNTS = [
  ["inputTokens", "input_tokens"],
  ["outputTokens", "output_tokens"],
  ["cacheReadTokens", "cache_read_tokens"],
  ["cacheWriteTokens", "cache_write_tokens"],
] as const;

export const totalContextTokens = (usage: TokenUsage): number =>
  COUNTS.reduce((total, spellings) => {
    const count = spellings.map((name) => usage[name]).find((value) => typeof value === "number");
    return total + (typeof count === "number" ? count : 0);
  }, 0);

/** By what the model's id says; the first match counts. */
const WINDOWS: readonly (readonly [pattern: RegExp, tokens: number])[] = [
  [/1m/, 1_000_000],
  [/claude/, 200_000],
  [/gemini/, 1_000_000],
  [/o1|gpt-4o|gpt-4-turbo/, 128_000],
  [/gpt-4(-|$)/, 8_192],
];
const USUAL_WINDOW = 128_000;

const contextWindow = (model: string): number =>
  WINDOWS.find(([pattern]) => pattern.test(model.toLowerCase()))?.[1] ?? USUAL_WINDOW;

export function computeContextStatus(usage: TokenUsage, model = ""): ContextStatus {
  const tokens = contextWindow(model);
  const threshold = tokens > DEFAULT_RESERVE_TOKENS ? tokens - DEFAULT_RESERVE_TOKENS : tokens;
  const tokensUsed = totalContextTokens(usage);
  const percent = Math.min(100, Math.max(0, Math.round((tokensUsed / threshold) * 100)));
  return { tokensUsed, threshold, percent };
}

/** The newest counts of a conversation; the same record until newer ones come. */
export function latestUsageFromConversation({
  timeline,
  liveSegments,
}: ConversationProjection): TokenUsage | undefined {
  const usageOf = (entry: TimelineEntry) =>
    entry.kind === "assistant_segment"
      ? usageIn(liveSegments.get(entry.assistantMessageId)?.events ?? NO_EVENTS)
      : undefined;
  const newest = timeline.findLast(usageOf);
  return newest && usageOf(newest);
}

const NO_EVENTS: readonly MobileAgentEvent[] = [];

const usageIn = memoByIdentity((events: readonly MobileAgentEvent[]): TokenUsage | undefined => {
  const answer = events.findLast(({ type, usage }) => type === "response" && isRecord(usage));
  return isRecord(answer?.usage) ? answer.usage : undefined;
});
