import { isNonemptyString, isRecord } from "../../../shared/records.ts";
import { aborted } from "../../lib/in-background.ts";
import { quietTimeout } from "../../lib/timers.ts";
import { type CallbackAnswer, signInResultPage, startCallbackServer } from "./callback-server.ts";
import { createPkcePair, createState, withQuery } from "./pkce.ts";
import type { OpenRouterService } from "./provider-services.ts";

/** For the whole sign-in, the exchange of the code included. */
const WAIT_MS = 120_000;

const TOO_LATE = "The sign-in did not finish in 2 minutes. Try again.";
const NOT_STARTED = "The sign-in did not start. Try again.";
const WRONG_STATE = "The answer from OpenRouter did not match this sign-in. Try again.";
const NO_CODE = "OpenRouter did not finish the sign-in. Try again.";
const NO_KEY = "OpenRouter did not make a key. Try again.";

export interface OpenRouterSignInDeps {
  readonly service: OpenRouterService;
  readonly openBrowser: (address: string) => Promise<void>;
}

/** Answers the new key, or fails with the sentence to show. */
export async function startOpenRouterOAuth(
  { service, openBrowser }: OpenRouterSignInDeps,
  cancelled: AbortSignal,
): Promise<string> {
  cancelled.throwIfAborted();
  const { verifier, challenge } = createPkcePair();
  const state = createState();
  const tooLate = new AbortController();
  const stopTimer = quietTimeout(() => tooLate.abort(new Error(TOO_LATE)), WAIT_MS);
  const ended = AbortSignal.any([cancelled, tooLate.signal]);

  const callback = Promise.withResolvers<string | Error>();
  const server = startCallbackServer(0, answerFirstCallback(state, callback.resolve));

  const openSignIn = async () => {
    const { port } = await server;
    ended.throwIfAborted();
    await openBrowser(
      withQuery(`${service.signInPage}/auth`, {
        callback_url: `http://localhost:${port}${CALLBACK_PATH}`,
        code_challenge: challenge,
        code_challenge_method: "S256",
        state,
      }),
    );
  };
  const connect = async () => {
    await openSignIn().catch((cause) => {
      throw new Error(NOT_STARTED, { cause });
    });
    const code = await callback.promise;
    if (typeof code !== "string") throw code;
    return exchangeCode(service, code, verifier, ended);
  };

  try {
    return await Promise.race([connect(), aborted(ended)]);
  } catch (error) {
    ended.throwIfAborted();
    throw error;
  } finally {
    stopTimer();
    await server.then(({ close }) => close()).catch(() => undefined);
  }
}

const CALLBACK_PATH = "/callback";

/** Only the first return of the browser counts: a second one can't be this sign-in's. */
function answerFirstCallback(state: string, settle: (code: string | Error) => void) {
  let isOver = false;
  return ({ pathname, searchParams }: URL): CallbackAnswer => {
    if (isOver || pathname !== CALLBACK_PATH) return { status: 404 };
    isOver = true;
    const code = searchParams.get("code");
    const isOurs = searchParams.get("state") === state;
    settle(code && isOurs ? code : new Error(code ? WRONG_STATE : NO_CODE));
    return code && isOurs ? returnedPage : failedPage;
  };
}

const returnedPage = signInResultPage(
  "Back to orvanta",
  "You can close this tab. orvanta finishes the sign-in.",
);

const failedPage = {
  ...signInResultPage("The sign-in did not finish", "Go back to orvanta and try again."),
  status: 400,
};

/** Never tells what the provider or the network said: it could hold the code. */
async function exchangeCode(
  service: OpenRouterService,
  code: string,
  verifier: string,
  signal: AbortSignal,
): Promise<string> {
  const answer = await fetch(`${service.api}/api/v1/auth/keys`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ code, code_verifier: verifier, code_challenge_method: "S256" }),
    redirect: "error",
    signal,
  }).catch(() => null);
  const body: unknown = answer?.ok && (await answer.json().catch(() => null));
  if (isRecord(body) && isNonemptyString(body.key)) return body.key;
  console.error("[openrouter-auth] no key:", answer ? `HTTP ${answer.status}` : "no answer");
  throw new Error(NO_KEY);
}
