import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { newestReply } from "../../chat-state/projection/replies.ts";
import { extractUsage, type TokenUsage } from "../../transcript/reply/reply-text.ts";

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

const totalContextTokens = (usage: TokenUsage): number =>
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

const inferContextWindow = (model: string): number =>
  WINDOWS.find(([pattern]) => pattern.test(model.toLowerCase()))?.[1] ?? USUAL_WINDOW;

export function computeContextStatus(usage: TokenUsage, model = ""): ContextStatus {
  const tokens = inferContextWindow(model);
  const threshold = tokens > DEFAULT_RESERVE_TOKENS ? tokens - DEFAULT_RESERVE_TOKENS : tokens;
  const tokensUsed = totalContextTokens(usage);
  const percent = Math.min(100, Math.max(0, Math.round((tokensUsed / threshold) * 100)));
  return { tokensUsed, threshold, percent };
}

/** The newest counts of a conversation; the same record until newer ones come. */
export function latestUsageFromConversation(
  projection: ConversationProjection,
): TokenUsage | undefined {
  const newest = newestReply(projection, ({ content }) => Boolean(extractUsage(content.events)));
  return newest && extractUsage(newest.content.events);
}
