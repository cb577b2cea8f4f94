import { useAuth, useUser } from "@clerk/electron/react";
import { api } from "../lib/bridge.ts";

export type AccountAuth = Pick<
  ReturnType<typeof useAuth>,
  "isLoaded" | "isSignedIn" | "userId" | "sessionId" | "orgId" | "getToken" | "signOut"
>;

/** The account's state in the page, and the way to its bearer. */
export function useAccountAuth(): AccountAuth {
  // A page has the same key, and so the same hook, all its life.
  const useAuthOfThisPage = api().accountKey ? useAuth : useNoAccount;
  return useAuthOfThisPage();
}

/** The primary address of the user who is signed in. */
export function useAccountEmail(): string | undefined {
  const useUserOfThisPage = api().accountKey ? useUser : useNoUser;
  return useUserOfThisPage().user?.primaryEmailAddress?.emailAddress;
}

/** Without an account service there is no provider either. */
const useNoAccount = (): AccountAuth => signedOut;
const useNoUser = () => ({ user: null });

const signedOut: AccountAuth = {
  isLoaded: true,
  isSignedIn: false,
  userId: null,
  sessionId: null,
  orgId: null,
  getToken: async () => null,
  signOut: async () => {},
};
