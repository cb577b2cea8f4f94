import type { ProviderFailure } from "@orvanta/desktop/shared/chat-frames.ts";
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

/** A run that ends at once with a failure of its provider. */
const failure = (
  command: string,
  about: string,
  error: string,
  record: Partial<ProviderFailure>,
): Scenario => ({
  command,
  about,
  steps: [
    {
      fail: {
        error,
        code: "provider",
        retryable: true,
        providerFailure: { ...FAILURE, ...record },
      },
    },
  ],
});

const expiredSignIn = (
  command: string,
  about: string,
  state?: NonNullable<ProviderFailure["refresh"]>["state"],
): Scenario =>
  failure(command, about, "The OAuth token has expired.", {
    category: "oauth_expired",
    authMethod: "oauth",
    ...(state && { refresh: { state, at: "2026-01-15T10:00:00.000Z" } }),
  });

export const failing: readonly Scenario[] = [
  {
    command: "/provider-failure",
    about: "the provider rejects the key in the middle of a reply",
    steps: [
      { say: "I was about to answer, but then " },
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
  failure(
    "/which-key",
    "a key is rejected, and the HQ can't tell which",
    '401 {"error":{"message":"invalid x-api-key"}}',
    { category: "invalid_key", credentialSlot: null },
  ),
  failure("/no-key", "the model's provider has no key", "No API key for openai", {
    category: "missing_credential",
    provider: "openai",
    model: "openai/gpt-5",
    credentialSlot: null,
    authMethod: null,
    credentialRevision: null,
  }),
  failure(
    "/outdated",
    "the provider wants a newer application",
    "400 Version 9.0.0 or newer is required.",
    { category: "client_outdated", authMethod: "oauth" },
  ),
  expiredSignIn("/signed-out", "the sign-in at the provider has expired"),
  expiredSignIn("/renewing", "an expired sign-in that the HQ is renewing", "renewing"),
  expiredSignIn("/renewed", "an expired sign-in that the HQ has renewed", "renewed"),
  expiredSignIn(
    "/renewal-failed",
    "an expired sign-in that can't be renewed just now",
    "failed_temporary",
  ),
  expiredSignIn("/revoked", "a sign-in that the provider has revoked", "revoked"),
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
    command: "/fallback",
    about: "a key is rejected, and the agent goes on with its next model",
    steps: [
      {
        event: {
          type: "agent_retry",
          attempt: 1,
          reason: "The key was rejected, so the next model takes over.",
          providerFailure: { ...FAILURE, category: "invalid_key" },
        },
      },
      { say: "The next model answers." },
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
