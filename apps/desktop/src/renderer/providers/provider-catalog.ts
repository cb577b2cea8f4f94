import type { RuntimeProvider, SignInResult } from "../../shared/models.ts";
import { api } from "../lib/api.ts";

export interface OAuthConfig {
  readonly service: string;
  /** Marks a key that came from this sign-in. */
  readonly badgeLabel: string;
  readonly cardTitle: string;
  readonly guidance: string;
  readonly button: string;
  /** None where the user brings back a code. */
  readonly browser?: {
    start(keyName: string): Promise<SignInResult>;
    cancel(): Promise<void>;
  };
}

/** The providers that offer a sign-in beside a key. */
const OAUTH_CONFIG = new Map<string, OAuthConfig>([
  [
    "anthropic",
    {
      service: "Claude",
      badgeLabel: "Claude",
      cardTitle: "Use your Claude subscription",
      guidance: "For Claude Pro or Max. Your browser opens. You paste one code back here.",
      button: "Sign in with Claude",
    },
  ],
  [
    "openai",
    {
      service: "ChatGPT",
      badgeLabel: "Codex",
      cardTitle: "Use your ChatGPT subscription",
      guidance: "For ChatGPT Plus or Pro. Your browser opens. You sign in there.",
      button: "Sign in with ChatGPT",
      browser: {
        start: (keyName) => api.codexStartOAuth(keyName),
        cancel: () => api.codexCancelOAuth(),
      },
    },
  ],
  [
    "openrouter",
    {
      service: "OpenRouter",
      badgeLabel: "OpenRouter",
      cardTitle: "Use your OpenRouter account",
      guidance: "Your browser opens. You sign in there. OpenRouter makes a key for orvanta.",
      button: "Sign in with OpenRouter",
      browser: {
        start: (keyName) => api.openrouterStartOAuth(keyName),
        cancel: () => api.openrouterCancelOAuth(),
      },
    },
  ],
]);

export const oauthConfig = (providerId: string): OAuthConfig | undefined =>
  OAUTH_CONFIG.get(providerId);

export const sortProviders = (providers: readonly RuntimeProvider[]): RuntimeProvider[] =>
  providers.toSorted((one, other) => place(one) - place(other) || one.id.localeCompare(other.id));

const place = ({ ui }: RuntimeProvider) => ui?.sortOrder ?? Number.MAX_VALUE;
