import { useRef } from "react";
import { api } from "../lib/api.ts";
import { useAccountAuth, useAccountEmail } from "./use-account-auth.ts";

/** While a screen signs the user out it tells the main process so, and the page's reporter needn't. */
export const userSignOut = { isPending: false };

/**
 * The sign-out for a screen. After a failure the session lives on, so the main process, which may have
 * let go of the account already, gets it again.
 */
export function useSignOut(): () => Promise<void> {
  const auth = useAccountAuth();
  const email = useAccountEmail();
  const latest = useRef(auth);
  latest.current = auth;

  return async () => {
    const { sessionId } = auth;
    userSignOut.isPending = true;
    try {
      await api.accountSignedOut();
      await auth.signOut();
    } catch (failure) {
      userSignOut.isPending = false;
      const { orgId } = latest.current;
      if (email && sessionId && orgId && latest.current.sessionId === sessionId) {
        api.accountSignedIn(email, false, { sessionId, orgId }).catch(() => {});
      }
      throw failure;
    }
  };
}
