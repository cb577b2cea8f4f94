import { randomUUID } from "node:crypto";
import { AccountUnreachableError } from "../lib/failures.ts";
import { tokenClaims } from "./token-claims.ts";

const ANSWER_TIMEOUT_MS = 5000;
/** A bearer that ends sooner could end on its way. */
const FRESHNESS_MARGIN_MS = 5000;

export type AccountTokenBroker = ReturnType<typeof createAccountTokenBroker>;

/** Borrows the account's bearer from the page, which alone holds the sign-in. */
export function createAccountTokenBroker(deps: {
  /** Asks the page; false when there is nobody to ask. */
  readonly request: (id: string) => boolean;
}) {
  let cached: { readonly token: string; readonly since: number; readonly until: number } | null =
    null;
  let open: { readonly id: string; readonly answer: PromiseWithResolvers<string | null> } | null =
    null;

  const tokenGoodFor = (milliseconds: number) =>
    cached && Date.now() >= cached.since && Date.now() < cached.until - milliseconds
      ? cached.token
      : null;

  const settle = (token: string | null) => {
    open?.answer.resolve(token);
    open = null;
  };

  const ask = async (): Promise<string | null> => {
    const id = randomUUID();
    const answer = Promise.withResolvers<string | null>();
    open = { id, answer };
    const timer = setTimeout(() => {
      if (open?.id !== id) return;
      // The last one has ended, and its session hasn't.
      if (cached && !tokenGoodFor(0)) answer.reject(new AccountUnreachableError());
      settle(tokenGoodFor(0));
    }, ANSWER_TIMEOUT_MS);
    if (!deps.request(id)) settle(tokenGoodFor(0));
    return answer.promise.finally(() => clearTimeout(timer));
  };

  return {
    /**
     * Nothing while the user is signed out, or the page doesn't answer. Fails when it has given one before
     * and can't get the next.
     */
    getToken: async (): Promise<string | null> =>
      tokenGoodFor(FRESHNESS_MARGIN_MS) ?? open?.answer.promise ?? ask(),
    /** The page's answer to a request. */
    resolve(id: string, token: string | null): void {
      if (open?.id !== id) return;
      const since = Date.now();
      cached = token ? { token, since, until: endOf(token, since) } : null;
      settle(token || null);
    },
    /** Lets the callers of an open request go on with the bearer that is still good, if any. */
    dropPending: () => settle(tokenGoodFor(0)),
    /** Forgets the bearer; the callers of an open request get nothing. */
    clear(): void {
      cached = null;
      settle(null);
    },
  };
}

/**
 * A token that doesn't say when it ends counts as ended, so it is used once and never kept. Nor does
 * a clock that is behind make one outlive the time that it was given.
 */
function endOf(token: string, now: number): number {
  const { iat, exp } = tokenClaims(token);
  if (typeof exp !== "number") return 0;
  const lifetime = typeof iat === "number" ? exp - iat : Number.POSITIVE_INFINITY;
  return Math.min(exp * 1000, now + lifetime * 1000);
}
