import { isNonemptyString, isRecord } from "../../../shared/records.ts";
import { quietTimeout } from "../../lib/timers.ts";
import { type CallbackAnswer, signInResultPage, startCallbackServer } from "./callback-server.ts";
import { createPkcePair, createState, withQuery } from "./pkce.ts";
import type { OpenRouterService } from "./provider-services.ts";

/** For the whole sign-in, the exchange of the code included. */
const WAIT_MS = 120_000;

export const FAILURE_MESSAGE = {
  cancelled: "The sign-in was cancelled.",
  "timed-out": "The sign-in did not finish in 2 minutes. Try again.",
  "not-started": "The sign-in did not start. Try again.",
  "state-mismatch": "The answer from OpenRouter did not match this sign-in. Try again.",
  "no-code": "OpenRouter did not finish the sign-in. Try again.",
  "exchange-failed": "OpenRouter did not make a key. Try again.",
} as const;

type FailureReason = keyof typeof FAILURE_MESSAGE;
type Failed = { readonly kind: "failed"; readonly reason: FailureReason };

export type OpenRouterOutcome = { readonly kind: "connected"; readonly key: string } | Failed;

export interface OpenRouterSignInDeps {
  readonly service: OpenRouterService;
  readonly openBrowser: (address: string) => Promise<void>;
}

export async function startOpenRouterOAuth(
  { service, openBrowser }: OpenRouterSignInDeps,
  cancelled: AbortSignal,
): Promise<OpenRouterOutcome> {
  if (cancelled.aborted) return failed("cancelled");
  const { verifier, challenge } = createPkcePair();
  const state = createState();

  const ended = new AbortController();
  const ending = Promise.withResolvers<Failed>();
  const end = (reason: FailureReason) => {
    ending.resolve(failed(reason));
    ended.abort();
  };
  cancelled.addEventListener("abort", () => end("cancelled"));
  const stopTimer = quietTimeout(() => end("timed-out"), WAIT_MS);

  const callback = Promise.withResolvers<Callback>();
  const server = startCallbackServer(0, answerFirstCallback(state, callback.resolve));

  const connect = async (): Promise<OpenRouterOutcome> => {
    try {
      const { port } = await server;
      if (ended.signal.aborted) return ending.promise;
      await openBrowser(
        withQuery(`${service.signInPage}/auth`, {
          callback_url: `http://localhost:${port}${CALLBACK_PATH}`,
          code_challenge: challenge,
          code_challenge_method: "S256",
          state,
        }),
      );
    } catch {
      return failed("not-started");
    }
    const returned = await callback.promise;
    if (typeof returned !== "string") return returned;
    const key = await exchangeCode(service, returned, verifier, ended.signal);
    return key ? { kind: "connected", key } : failed("exchange-failed");
  };

  try {
    const outcome = await Promise.race([ending.promise, connect()]);
    return ended.signal.aborted ? await ending.promise : outcome;
  } finally {
    stopTimer();
    await server.then(({ close }) => close()).catch(() => undefined);
  }
}

const failed = (reason: FailureReason): Failed => ({ kind: "failed", reason });

const CALLBACK_PATH = "/callback";

/** The code, or why there is none. */
type Callback = string | Failed;

/** Only the first return of the browser counts: a second one can't be this sign-in's. */
function answerFirstCallback(state: string, settle: (callback: Callback) => void) {
  let isOver = false;
  return ({ pathname, searchParams }: URL): CallbackAnswer => {
    if (isOver || pathname !== CALLBACK_PATH) return { status: 404 };
    isOver = true;
    const callback = readCallback(searchParams, state);
    settle(callback);
    return typeof callback === "string" ? returnedPage : failedPage;
  };
}

function readCallback(query: URLSearchParams, state: string): Callback {
  const code = query.get("code");
  if (!code) return failed("no-code");
  return query.get("state") === state ? code : failed("state-mismatch");
}

const returnedPage = signInResultPage(
  "Back to orvanta",
  "You can close this tab. orvanta finishes the sign-in.",
);

const failedPage = {
  ...signInResultPage("The sign-in did not finish", "Go back to orvanta and try again."),
  status: 400,
};

/** Never logs what the provider or the network said: it could hold the code. */
async function exchangeCode(
  service: OpenRouterService,
  code: string,
  verifier: string,
  signal: AbortSignal,
): Promise<string | null> {
  try {
    const answer = await fetch(`${service.api}/api/v1/auth/keys`, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ code, code_verifier: verifier, code_challenge_method: "S256" }),
      redirect: "error",
      signal,
    });
    if (!answer.ok) {
      console.error("[openrouter-auth] key exchange failed: HTTP", answer.status);
      return null;
    }
    const body: unknown = await answer.json();
    if (isRecord(body) && isNonemptyString(body.key)) return body.key;
    console.error("[openrouter-auth] key exchange answer has no key");
  } catch (error) {
    const kind = error instanceof Error ? error.name : typeof error;
    console.error("[openrouter-auth] key exchange failed:", kind);
  }
  return null;
}
