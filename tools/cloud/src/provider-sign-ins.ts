import { createHash, randomBytes } from "node:crypto";
import { escapeHtml, page } from "./pages/page.ts";
import {
  type Answer,
  type CloudRequest,
  type Handler,
  json,
  Refusal,
  type Routes,
  redirect,
  textField,
} from "./server.ts";

/** What the exchange must repeat or prove to get the result of a sign-in. */
interface Grant {
  readonly challenge: string;
  readonly clientId: string | null;
  readonly redirectUri: string;
  readonly state: string | null;
}

/**
 * Plays the sign-ins of three AI providers, each under a path of its own. Opening the authorize
 * address shows a page with one button; posting to that address does what the button does.
 */
export function providerSignInRoutes(): Routes {
  const grants = new Map<string, Grant>();

  const grantCode = (request: CloudRequest, redirectParameter: string): URL => {
    const query = request.url.searchParams;
    const redirectUri = query.get(redirectParameter);
    const challenge = query.get("code_challenge");
    if (!redirectUri || !challenge || query.get("code_challenge_method") !== "S256") {
      throw refuse("invalid_request");
    }
    const code = randomBytes(16).toString("hex");
    const state = query.get("state");
    grants.set(code, { challenge, clientId: query.get("client_id"), redirectUri, state });
    const back = new URL(redirectUri);
    back.searchParams.set("code", code);
    back.searchParams.set("state", state ?? "");
    return back;
  };

  /** A code is good for one exchange, by the one who holds its verifier. */
  const redeemCode = (request: CloudRequest): Grant => {
    const code = textField(request, "code") ?? "";
    const grant = grants.get(code);
    grants.delete(code);
    const verifier = textField(request, "code_verifier") ?? "";
    const challenge = createHash("sha256").update(verifier).digest("base64url");
    // Some providers repeat the code, which must not end in a log.
    if (grant?.challenge !== challenge) throw refuse("invalid_grant", `Unknown code ${code}`);
    return grant;
  };

  const exchangeForTokens: Handler = (request) => {
    const grant = redeemCode(request);
    const state = textField(request, "state");
    const isSame =
      textField(request, "grant_type") === "authorization_code" &&
      textField(request, "client_id") === grant.clientId &&
      textField(request, "redirect_uri") === grant.redirectUri &&
      (state === null || state === grant.state);
    if (!isSame) throw refuse("invalid_grant");
    return json({
      access_token: `access-${randomBytes(16).toString("hex")}`,
      refresh_token: `refresh-${randomBytes(16).toString("hex")}`,
      expires_in: 3600,
    });
  };

  return {
    "GET /claude/oauth/authorize": () => authorizePage("Claude"),
    "POST /claude/oauth/authorize": (request) => redirect(grantCode(request, "redirect_uri").href),
    "GET /claude/oauth/code/callback": ({ url: { searchParams: query } }) => {
      const code = `${query.get("code")}#${query.get("state")}`;
      return page("Paste this code into orvanta", `<output>${escapeHtml(code)}</output>`);
    },
    "POST /claude/v1/oauth/token": exchangeForTokens,

    "GET /codex/oauth/authorize": () => authorizePage("ChatGPT"),
    "POST /codex/oauth/authorize": (request) => redirect(grantCode(request, "redirect_uri").href),
    "POST /codex/oauth/token": exchangeForTokens,

    "GET /openrouter/auth": () => authorizePage("OpenRouter"),
    "POST /openrouter/auth": (request) => redirect(grantCode(request, "callback_url").href),
    "POST /openrouter/api/v1/auth/keys": (request) => {
      redeemCode(request);
      return json({ key: `openrouter-${randomBytes(16).toString("hex")}` });
    },
  };
}

function authorizePage(provider: string): Answer {
  return page(
    `Sign in to ${provider}`,
    `<p>orvanta asks to use your account.</p><form method="post"><button autofocus>Allow</button></form>`,
  );
}

function refuse(error: string, description?: string): Refusal {
  return new Refusal(json({ error, error_description: description }, 400));
}
