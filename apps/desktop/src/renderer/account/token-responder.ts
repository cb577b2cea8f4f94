import type { AccountIdentity } from "../../shared/account.ts";
import { api } from "../lib/bridge.ts";
import type { AccountAuth } from "./use-account-auth.ts";

type Auth = Pick<AccountAuth, "isLoaded" | "sessionId" | "orgId" | "getToken">;

export interface TokenResponder {
  /** Takes the account's state after each of its changes. */
  update(auth: Auth): void;
  answer(requestId: string): Promise<void>;
}

/**
 * Gives the main process the account's bearer, never one of a session that has ended meanwhile,
 * and tells it when the session or the organisation changes.
 */
export function createTokenResponder(): TokenResponder {
  let auth: Auth | null = null;
  /** Replaced whenever the session becomes another one. */
  let session: AccountIdentity | null = null;
  let reported: AccountIdentity | null = null;

  const reportChange = async () => {
    if (!session || isSame(session, reported)) return;
    const isFirst = reported === null;
    reported = session;
    if (!isFirst) await api().accountTokenChanged(session);
  };

  return {
    update(next) {
      auth = next;
      const identity = next.isLoaded ? identityOf(next) : null;
      if (!isSame(identity, session)) session = identity;
      reportChange().catch(() => {});
    },

    async answer(requestId) {
      const asked = session;
      // When this fails, no answer is sent: it would say that nobody is signed in.
      const token = asked && auth ? await auth.getToken({ skipCache: true }) : null;
      // The main process must drop the bearer of the old session before it gets the new one.
      await reportChange();
      await api().accountTokenResponse(requestId, session === asked ? token : null);
    },
  };
}

const identityOf = ({ sessionId, orgId }: Auth): AccountIdentity => ({
  sessionId: sessionId ?? null,
  orgId: orgId ?? null,
});

const isSame = (one: AccountIdentity | null, other: AccountIdentity | null): boolean =>
  one?.sessionId === other?.sessionId && one?.orgId === other?.orgId;
