import { quietTimeout } from "../../lib/timers.ts";
import { withoutSecrets } from "../../lib/without-secrets.ts";
import { type CallbackAnswer, signInResultPage, startCallbackServer } from "./callback-server.ts";
import { createPkcePair, createState, withQuery } from "./pkce.ts";
import type { CodexService } from "./provider-services.ts";
import { EXCHANGE_WAIT_MS, type ProviderOAuthTokens, readTokens } from "./provider-tokens.ts";

/** The provider sends the browser back to this port alone. */
const PORT = 1455;
const REDIRECT = `http://localhost:${PORT}/auth/callback`;
const CODE_WAIT_MS = 120_000;

const PORT_TAKEN = `Another program uses port ${PORT} on this Mac, which this sign-in needs. Close that program, then try again.`;
const NOT_FINISHED = "ChatGPT did not finish the sign-in. Try again.";
export const CODEX_ENDED = "OAuth flow was cancelled or timed out";

export interface CodexSignInDeps {
  readonly service: CodexService;
  readonly openBrowser: (address: string) => Promise<void>;
  readonly port?: number | undefined;
}

export async function startCodexOAuth(
  { service, openBrowser, port = PORT }: CodexSignInDeps,
  cancelled: AbortSignal,
): Promise<ProviderOAuthTokens> {
  const { verifier, challenge } = createPkcePair();
  const state = createState();
  const code = Promise.withResolvers<string | null>();
  const giveUp = () => code.resolve(null);
  cancelled.addEventListener("abort", giveUp);

  const server = await startCallbackServer(port, (address) =>
    cancelled.aborted
      ? { status: 410, body: "Sign-in was cancelled" }
      : answerCallback(address, state, code.resolve),
  ).catch((cause) => {
    throw new Error(PORT_TAKEN, { cause });
  });
  let stopWaiting = () => {};
  try {
    cancelled.throwIfAborted();
    openBrowser(buildAuthorizeUrl(service, challenge, state)).then(
      () => {
        stopWaiting = quietTimeout(giveUp, CODE_WAIT_MS);
      },
      (cause) => code.reject(new Error("Sign-in did not start. Try again.", { cause })),
    );
    const found = await code.promise;
    if (!found) throw new Error(CODEX_ENDED);
    return await exchangeCode(service, found, verifier, cancelled);
  } catch (error) {
    cancelled.throwIfAborted();
    throw error;
  } finally {
    stopWaiting();
    await server.close();
  }
}

const buildAuthorizeUrl = (service: CodexService, challenge: string, state: string) =>
  withQuery(`${service.authorizationServer}/oauth/authorize`, {
    response_type: "code",
    client_id: service.clientId,
    redirect_uri: REDIRECT,
    scope: "openid profile email offline_access",
    code_challenge: challenge,
    code_challenge_method: "S256",
    state,
    id_token_add_organizations: "true",
    codex_cli_simplified_flow: "true",
    originator: "codex_cli_rs",
  });

function answerCallback(
  { pathname, searchParams }: URL,
  state: string,
  takeCode: (code: string) => void,
): CallbackAnswer {
  if (pathname !== "/auth/callback") return { status: 404, body: "Not found" };
  if (searchParams.get("state") !== state) return { status: 400, body: "State mismatch" };
  const code = searchParams.get("code");
  if (!code) return { status: 400, body: "Missing authorization code" };
  takeCode(code);
  return signedIn;
}

const signedIn = signInResultPage(
  "Codex Login",
  "You can close this tab and return to Desktop.",
  '<span class="good">✓</span> Logged in',
);

async function exchangeCode(
  service: CodexService,
  code: string,
  verifier: string,
  cancelled: AbortSignal,
): Promise<ProviderOAuthTokens> {
  const answer = await fetch(`${service.authorizationServer}/oauth/token`, {
    method: "POST",
    body: new URLSearchParams({
      grant_type: "authorization_code",
      client_id: service.clientId,
      code,
      code_verifier: verifier,
      redirect_uri: REDIRECT,
    }),
    redirect: "error",
    signal: AbortSignal.any([cancelled, AbortSignal.timeout(EXCHANGE_WAIT_MS)]),
  }).catch((cause) => {
    throw new Error("ChatGPT did not answer. Check your connection, then try again.", { cause });
  });
  if (!answer.ok) {
    const text = withoutSecrets(await answer.text().catch(() => ""), [code, verifier]);
    console.error("[codex-auth] Token exchange failed:", answer.status, text);
    throw new Error(NOT_FINISHED);
  }
  const tokens = await readTokens(answer);
  if (tokens) return tokens;
  console.error("[codex-auth] Token response missing fields");
  throw new Error(NOT_FINISHED);
}
