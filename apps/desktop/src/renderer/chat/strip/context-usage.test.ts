import { expect, test } from "vitest";
import { projectionFromBootstrap } from "../../chat-state/projection/bootstrap.ts";
import { bootstrap, storedRun } from "../../chat-state/testing/fixtures.ts";
import { computeContextStatus, latestUsageFromConversation } from "./context-usage.ts";

test.each([
  [undefined, 111_616],
  ["provider/Model-X[1M]", 983_616],
  ["anthropic/claude-sonnet-4.5", 183_616],
  ["openai/gpt-4o-mini", 111_616],
  ["openai/gpt-4.1", 111_616],
  ["openai/gpt-4", 8_192],
  ["openai/gpt-4-0613", 8_192],
  ["openai/gpt-5", 111_616],
])("a conversation with %s is condensed after %d tokens", (model, threshold) => {
  expect(computeContextStatus({}, model).threshold).toBe(threshold);
});

test.each([
  [{ inputTokens: 0, input_tokens: 500 }, 0],
  [{ input_tokens: 500, outputTokens: 20, cacheReadTokens: 3, cache_write_tokens: 1 }, 524],
  [{ inputTokens: 1e9 }, 1e9],
])("%o counts %d tokens", (usage, tokens) => {
  const { tokensUsed, percent } = computeContextStatus(usage);
  expect(tokensUsed).toBe(tokens);
  expect(percent).toBeLessThanOrEqual(100);
});

test("the newest counts are shown, also below a reply that has none yet", () => {
  const answer = (inputTokens: number) => ({ type: "response", usage: { inputTokens } });
  const runs = [[answer(1)], [answer(2), answer(3)], [{ type: "text_delta", text: "…" }]];
  const messages = runs.flatMap((events, index) => {
    const [user, reply] = storedRun(`run-${index}`, index * 2);
    return [user, { ...reply, content: { type: "assistant" as const, events } }];
  });
  expect(latestUsageFromConversation(projectionFromBootstrap(bootstrap({ messages })))).toEqual({
    inputTokens: 3,
  });
  expect(latestUsageFromConversation(projectionFromBootstrap(bootstrap()))).toBeUndefined();
});
