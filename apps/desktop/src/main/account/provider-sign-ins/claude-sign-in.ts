import type { ClaudeOAuthFlow } from "../../../shared/models.ts";
import { isPageAnswer } from "../../lib/page-answer.ts";
import { withoutSecrets } from "../../lib/without-secrets.ts";
import { createPkcePair, createState, withQuery } from "./pkce.ts";
import type { ClaudeService } from "./provider-services.ts";
import { EXCHANGE_WAIT_MS, type ProviderOAuthTokens, readTokens } from "./provider-tokens.ts";

const DEFAULT_LIFETIME_S = 8 * 60 * 60;
const NO_ANSWER = "Claude did not answer. Check your connection, then try again.";

/** The user signs in at `authorizeUrl` and brings back a code; the page keeps the rest until then. */
export function prepareClaudeOAuth(service: ClaudeService): ClaudeOAuthFlow {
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

export async function completeClaudeOAuth(
  service: ClaudeService,
  pasted: string,
  { state, verifier }: Pick<ClaudeOAuthFlow, "state" | "verifier">,
): Promise<ProviderOAuthTokens> {
  // The code page shows "<code>#<state>". The code alone is good too: the exchange proves the rest.
  const [code = "", returnedState] = pasted.split("#");
  if (returnedState && returnedState !== state) {
    throw new Error("The code from Claude did not match this sign-in. Try again.");
  }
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
    redirect: "error",
    signal: AbortSignal.timeout(EXCHANGE_WAIT_MS),
  }).catch((cause) => {
    throw new Error(NO_ANSWER, { cause });
  });
  if (isPageAnswer(answer)) throw new Error(NO_ANSWER);
  if (!answer.ok) {
    const text = withoutSecrets(await answer.text().catch(() => ""), [code, verifier]);
    console.error("[claude-auth] Token exchange failed:", answer.status, text);
    throw new Error(
      answer.status === 400
        ? "Claude did not accept the code. Copy the whole code and paste it again."
        : "Claude could not finish the sign-in. Try again.",
    );
  }
  const tokens = await readTokens(answer, DEFAULT_LIFETIME_S);
  if (!tokens) throw new Error("Token response missing access_token or refresh_token");
  return tokens;
}

const codePage = ({ platform }: ClaudeService) => `${platform}/oauth/code/callback`;
