import { isRecord } from "../../shared/records.ts";
import { accountServiceAddress } from "./service-address.ts";

/** Longer than the user is left waiting, who is told why by then. */
const ANSWER_LIMIT_MS = 30_000;
/** Less may be between the clocks of the service's computers. */
const CLOCKS_DIFFER_MS = 1000;

let signInCalls = new AbortController();

/**
 * For a sign-in that was left. A call of it that reached the service only after the next sign-in had
 * begun would take its place there, and open the browser unasked.
 */
export function dropSignInCalls(): void {
  signInCalls.abort();
  signInCalls = new AbortController();
}

/** Fits the account service's SDK to this page. Call it before the SDK's provider is mounted. */
export function prepareSdk(publishableKey: string): void {
  const isPlain = accountServiceAddress(publishableKey).startsWith("http:");
  Object.assign(window, {
    // The SDK waits for a script with its own screens, none of which is shown here. When the service is
    // out of reach at the start, that script fails for good and the SDK never loads.
    __internal_ClerkUICtor: NoScreens,
    __internal_onAfterResponse: createLateAnswerFilter(),
    __internal_onBeforeRequest: async (request: RequestInit & { url?: URL }) => {
      // Otherwise the browser would keep answers about the account after the sign-out.
      request.cache = "no-store";
      // By itself the SDK waits for a lost answer as long as the page lives.
      const limit = AbortSignal.timeout(ANSWER_LIMIT_MS);
      const isSignIn = request.url?.pathname.includes("/client/sign_ins");
      request.signal = isSignIn ? AbortSignal.any([limit, signInCalls.signal]) : limit;
      // The SDK always calls https.
      if (request.url && isPlain) request.url.protocol = "http:";
    },
  });
}

class NoScreens {
  ensureMounted(): Promise<this> {
    return Promise.resolve(this);
  }
  updateProps(): void {}
}

/**
 * Each answer tells the SDK who is signed in. One that was overtaken on its way knows nothing of a
 * sign-in that came after it, and would end that.
 */
function createLateAnswerFilter() {
  let newest = 0;
  return async (_request: unknown, { payload }: { payload: unknown }) => {
    // A refusal tells it in its details.
    const places = isRecord(payload) ? [payload, payload.meta].filter(isRecord) : [];
    for (const place of places) {
      const updatedAt = isRecord(place.client) ? Number(place.client.updated_at) : 0;
      if (updatedAt < newest - CLOCKS_DIFFER_MS) delete place.client;
      else newest = Math.max(newest, updatedAt);
    }
  };
}
