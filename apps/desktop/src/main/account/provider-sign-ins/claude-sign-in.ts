import type { ClaudeSignIn } from "../../../shared/models.ts";
import { isNonemptyString, isRecord } from "../../../shared/records.ts";
import { createPkcePair, createState, withQuery } from "./pkce.ts";
import type { ClaudeService } from "./provider-services.ts";
import type { ProviderOAuthTokens } from "./provider-tokens.ts";

const DEFAULT_LIFETIME_S = 8 * 60 * 60;

/** The user signs in at `authorizeUrl` and brings back a code; the page keeps the rest until then. */
export function prepareClaudeSignIn(service: ClaudeService): ClaudeSignIn {
  const { verifier, challenge } = createPkcePair();
  const state = createState();
  const authorizeUrl = withQuery(`${service.signInPage}/oauth/authorize`, {
    code: "true",
    client_id: service.clientId,
    response_type: "code",
    redirect_uri: codePage(service),
    scope: "user:inference",
    code_challenge: challenge,
    code_challenge_method: "S256",
    state,
  });
  return { authorizeUrl, state, verifier };
}

export async function completeClaudeSignIn(
  service: ClaudeService,
  pasted: string,
  { state, verifier }: Pick<ClaudeSignIn, "state" | "verifier">,
): Promise<ProviderOAuthTokens> {
  // The code page shows "<code>#<state>".
  const [code] = pasted.split("#", 1);
  const answer = await fetch(`${service.platform}/v1/oauth/token`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({
      grant_type: "authorization_code",
      client_id: service.clientId,
      code,
      code_verifier: verifier,
      redirect_uri: codePage(service),
      state,
    }),
  });
  if (!answer.ok) {
    const text = await answer.text().catch(() => "");
    console.error("[claude-auth] Token exchange failed:", answer.status, text);
    throw new Error(`Token exchange failed (${answer.status}): ${text}`);
  }
  const tokens: unknown = await answer.json();
  if (
    !isRecord(tokens) ||
    !isNonemptyString(tokens.access_token) ||
    !isNonemptyString(tokens.refresh_token)
  ) {
    throw new Error("Token response missing access_token or refresh_token");
  }
  const lifetime = typeof tokens.expires_in === "number" ? tokens.expires_in : DEFAULT_LIFETIME_S;
  return {
    accessToken: tokens.access_token,
    refreshToken: tokens.refresh_token,
    expiresAt: Date.now() + lifetime * 1000,
  };
}

const codePage = ({ platform }: ClaudeService) => `${platform}/oauth/code/callback`;
