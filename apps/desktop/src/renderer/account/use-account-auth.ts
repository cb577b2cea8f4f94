import type { useAuth } from "@clerk/electron/react";
import { createContext, use } from "react";

export interface AccountAuth
  extends Pick<
    ReturnType<typeof useAuth>,
    "isLoaded" | "isSignedIn" | "userId" | "sessionId" | "orgId" | "getToken"
  > {
  readonly signOut: () => Promise<void>;
}

interface Account {
  readonly auth: AccountAuth;
  readonly email?: string | undefined;
}

export const SIGNED_OUT: Account = {
  auth: {
    isLoaded: true,
    isSignedIn: false,
    userId: null,
    sessionId: null,
    orgId: null,
    getToken: async () => null,
    signOut: async () => {},
  },
};

/** Without an account service nobody provides it, and everything works as signed out. */
export const AccountContext = createContext(SIGNED_OUT);

/** The account's state in the page, and the way to its bearer. */
export const useAccountAuth = (): AccountAuth => use(AccountContext).auth;

/** The primary address of the user who is signed in. */
export const useAccountEmail = (): string | undefined => use(AccountContext).email;
