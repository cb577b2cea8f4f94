import { useEffect, useRef } from "react";
import { api } from "../lib/api.ts";
import { useAccountAuth, useAccountEmail } from "./use-account-auth.ts";
import { forgetUser } from "./user-memory.ts";
import { userSignOut } from "./user-sign-out.ts";

/**
 * Tells the main process who is signed in, once for each user, and that the sign-in has ended. The
 * sign-in screens report a sign-in of their own by themselves.
 */
export function AccountSessionReporter() {
  const { isSignedIn, userId, sessionId, orgId } = useAccountAuth();
  const email = useAccountEmail();
  const reportedUser = useRef<string | null>(null);

  useEffect(() => {
    // Unknown while the SDK loads or changes to another session.
    if (isSignedIn === undefined) return;
    if (!isSignedIn) {
      if (!reportedUser.current) return;
      reportedUser.current = null;
      forgetUser();
      if (!userSignOut.isPending) api.accountSignedOut().catch(() => {});
      userSignOut.isPending = false;
      return;
    }
    if (!userId || !email || !sessionId || !orgId || reportedUser.current === userId) return;
    reportedUser.current = userId;
    userSignOut.isPending = false;
    const identity = { sessionId, orgId };
    api.accountSignedIn(email, false, identity).catch(() => {});
  }, [isSignedIn, userId, email, sessionId, orgId]);
  return null;
}
