import { useRef } from "react";
import { api } from "../lib/api.ts";
import { useAccountAuth, useAccountEmail } from "./use-account-auth.ts";

let isPending = false;

/**
 * A screen that signs the user out marks it first and reports it by itself, so that the page's
 * reporter doesn't report it again. When the sign-out fails, the screen clears the mark.
 */
export function markUserSignOut(): void {
  isPending = true;
}

export function clearUserSignOut(): void {
  isPending = false;
}

/**
 * The whole sign-out for such a screen. After a failure the session lives on, so the main process,
 * which may have let go of the account already, gets it again.
 */
export function useSignOut(): () => Promise<void> {
  const auth = useAccountAuth();
  const email = useAccountEmail();
  const latest = useRef(auth);
  latest.current = auth;

  return async () => {
    const { sessionId } = auth;
    markUserSignOut();
    try {
      await api.accountSignedOut();
      await auth.signOut();
    } catch (failure) {
      clearUserSignOut();
      const { orgId } = latest.current;
      if (email && sessionId && orgId && latest.current.sessionId === sessionId) {
        api.accountSignedIn(email, false, { sessionId, orgId }).catch(() => {});
      }
      throw failure;
    }
  };
}

export const isUserSignOutPending = (): boolean => isPending;
