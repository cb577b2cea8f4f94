import type { ProviderFailure } from "../../../../desktop/src/shared/chat-frames.ts";
import type { Scenario } from "./scenario.ts";

const FAILURE: ProviderFailure = {
  category: "rate_limit",
  provider: "anthropic",
  model: "claude-sonnet-4.5",
  credentialSlot: "default",
  authMethod: "api_key",
  credentialRevision: 1,
  toolEffects: "none",
};

export const failing: readonly Scenario[] = [
  {
    command: "/provider-failure",
    about: "the provider rejects the key in the middle of a reply",
    steps: [
      { say: "I begin to answer, but then " },
      {
        fail: {
          error: "401 invalid x-api-key",
          code: "provider",
          retryable: false,
          providerFailure: { ...FAILURE, category: "invalid_key", detail: "invalid x-api-key" },
        },
      },
    ],
  },
  {
    command: "/signed-out",
    about: "the sign-in at the provider has expired",
    steps: [
      {
        fail: {
          error: "The OAuth token has expired.",
          code: "provider",
          retryable: true,
          providerFailure: { ...FAILURE, category: "oauth_expired", authMethod: "oauth" },
        },
      },
    ],
  },
  {
    command: "/unsafe-retry",
    about: "a failure after a tool has changed something: sending it again is refused",
    steps: [
      {
        tool: {
          name: "bash",
          input: { command: "git push" },
          result: "main -> main",
        },
      },
      {
        fail: {
          error: "429 too many requests",
          code: "provider",
          retryable: true,
          providerFailure: { ...FAILURE, toolEffects: "completed" },
        },
      },
    ],
  },
  {
    command: "/failure",
    about: "an error without any details of a provider",
    steps: [{ say: "Let me see. " }, { fail: { error: "fetch failed", retryable: true } }],
  },
  {
    command: "/retry",
    about: "the provider is busy and the agent tries again by itself",
    steps: [
      {
        event: {
          type: "error",
          error: "429 too many requests",
          providerFailure: FAILURE,
          timestamp: "2026-01-15T10:00:00.000Z",
        },
      },
      { waitMs: 800 },
      {
        event: {
          type: "agent_retry",
          attempt: 1,
          reason: "The provider is busy.",
          providerFailure: FAILURE,
        },
      },
      { waitMs: 2500 },
      { say: "The second attempt worked." },
    ],
  },
  {
    command: "/refused",
    about: "the HQ refuses the message",
    steps: [
      {
        refuse: {
          code: "validation_failed",
          error: "This message was refused, as the scenario wants.",
          retryable: false,
        },
      },
    ],
  },
  {
    command: "/lost-connection",
    about: "the connection breaks in the middle of a reply and comes back",
    steps: [
      { say: "This sentence begins before the connection breaks, " },
      { closeSocket: { code: 1011, reason: "scenario" } },
      { say: "and it ends after it came back, without a gap and without a word said twice." },
    ],
  },
];
