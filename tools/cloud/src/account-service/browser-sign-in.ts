import { page } from "../pages/page.ts";
import { type CloudRequest, Refusal, type Routes, redirect, textField } from "../server.ts";
import { newId, type SignIn } from "../store.ts";
import { refuse } from "./refusals.ts";

const lifetimeMs = 10 * 60_000;

interface Attempt {
  readonly signInId: string;
  readonly provider: string;
  readonly redirectUrl: string;
}

export type BrowserSignIns = ReturnType<typeof createBrowserSignIns>;

/**
 * Plays Google and Apple. The browser sends the person back to the application with a nonce, and
 * the sign-in goes on only when the application presents it.
 */
export function createBrowserSignIns(now: () => number) {
  const attempts = new Map<string, Attempt>();
  const proofs = new Map<string, { readonly signInId: string; readonly email: string }>();

  const attemptOf = (request: CloudRequest): Attempt => {
    const attempt = attempts.get(request.params.attempt ?? "");
    if (!attempt) {
      const text = "<p>This sign-in is over. Start again in orvanta.</p>";
      throw new Refusal({ ...page("Nothing to sign in to", text), status: 404 });
    }
    return attempt;
  };

  const begin = (strategy: string, request: CloudRequest): SignIn => {
    const provider = { oauth_google: "Google", oauth_apple: "Apple" }[strategy];
    const redirectUrl = textField(request, "redirect_url");
    if (!provider || !redirectUrl) throw refuse("form_param_invalid", "Unknown way to sign in.");
    const signInId = newId("sia");
    const attempt = newId("attempt");
    attempts.set(attempt, { signInId, provider, redirectUrl });
    return {
      id: signInId,
      email: null,
      sessionId: null,
      verification: {
        strategy,
        status: "unverified",
        expiresAt: now() + lifetimeMs,
        browserUrl: `http://${request.headers.host}/sign-in-with/${attempt}`,
      },
    };
  };

  /** The address that was proven in the browser, when the request carries the proof. */
  const redeem = (signIn: SignIn, query: URLSearchParams): string | null => {
    const nonce = query.get("rotating_token_nonce") ?? "";
    const proof = proofs.get(nonce);
    if (proof?.signInId !== signIn.id) return null;
    proofs.delete(nonce);
    return proof.email;
  };

  const routes: Routes = {
    "GET /sign-in-with/:attempt": (request) => {
      const { provider } = attemptOf(request);
      return page(
        `Sign in with ${provider}`,
        `<form method="post">
          <input type="email" name="email" placeholder="Any address" required autofocus />
          <button>Continue</button>
          <button name="cancelled" value="yes" formnovalidate>Cancel</button>
        </form>`,
      );
    },
    "POST /sign-in-with/:attempt": (request) => {
      const { signInId, redirectUrl } = attemptOf(request);
      const email = textField(request, "email");
      const back = new URL(redirectUrl);
      if (textField(request, "cancelled") !== null || email === null) {
        back.searchParams.set("__clerk_status", "failed");
        back.searchParams.set("__clerk_error_code", "oauth_access_denied");
      } else {
        const nonce = newId("nonce");
        proofs.set(nonce, { signInId, email });
        back.searchParams.set("rotating_token_nonce", nonce);
      }
      attempts.delete(request.params.attempt ?? "");
      return redirect(back.href);
    },
  };

  return { begin, redeem, routes };
}
