import { useAuth } from "@clerk/electron/react";
import { api } from "../lib/bridge.ts";

export type AccountAuth = Pick<
  ReturnType<typeof useAuth>,
  "isLoaded" | "isSignedIn" | "userId" | "sessionId" | "orgId" | "getToken"
>;

/** The account's state in the page, and the way to its bearer. */
export function useAccountAuth(): AccountAuth {
  // A page has the same key, and so the same hook, all its life.
  const useAuthOfThisPage = api().accountKey ? useAuth : useNoAccount;
  return useAuthOfThisPage();
}

/** Without an account service there is no provider either. */
const useNoAccount = (): AccountAuth => signedOut;

const signedOut: AccountAuth = {
  isLoaded: true,
  isSignedIn: false,
  userId: null,
  sessionId: null,
  orgId: null,
  getToken: async () => null,
};
