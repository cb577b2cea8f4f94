import type { AccountIdentity } from "../../shared/account.ts";
import { api } from "../lib/api.ts";
import type { AccountAuth } from "./use-account-auth.ts";

type Auth = Pick<AccountAuth, "isLoaded" | "sessionId" | "orgId" | "getToken">;

/** So long the token that came with the session is good, whatever this computer's clock says. */
const YOUNG_SESSION_MS = 10_000;

/**
 * Gives the main process the account's bearer, never one of a session that has ended meanwhile,
 * and tells it when the session or the organisation changes.
 */
export function createTokenResponder() {
  let auth: Auth | null = null;
  /** Replaced whenever the session becomes another one. */
  let session: AccountIdentity | null = null;
  /** While the SDK's own cache can be trusted: otherwise it goes by the clock. */
  let youngUntil = 0;
  let reported: AccountIdentity | null = null;

  const reportChange = async () => {
    if (!session || isSame(session, reported)) return;
    const isFirst = reported === null;
    reported = session;
    if (!isFirst) await api.accountTokenChanged(session);
  };

  return {
    /** Takes the account's state after each of its changes. */
    update(next: Auth) {
      auth = next;
      const identity = next.isLoaded ? identityOf(next) : null;
      if (!isSame(identity, session)) {
        session = identity;
        youngUntil = performance.now() + YOUNG_SESSION_MS;
      }
      reportChange().catch(() => {});
    },

    async answer(requestId: string) {
      const asked = session;
      // The start waits for the first token, and needn't wait for another answer of the service.
      const skipCache = performance.now() > youngUntil;
      if (asked) youngUntil = 0;
      // When this fails, no answer is sent: it would say that nobody is signed in. The SDK has a token
      // also of somebody who doesn't count as signed in yet, for want of an organisation.
      const token = auth && asked?.sessionId ? await auth.getToken({ skipCache }) : null;
      // The main process must drop the bearer of the old session before it gets the new one.
      await reportChange();
      await api.accountTokenResponse(requestId, session === asked ? token : null);
    },
  };
}

const identityOf = ({ sessionId, orgId }: Auth): AccountIdentity => ({
  sessionId: sessionId ?? null,
  orgId: orgId ?? null,
});

const isSame = (one: AccountIdentity | null, other: AccountIdentity | null): boolean =>
  one?.sessionId === other?.sessionId && one?.orgId === other?.orgId;
