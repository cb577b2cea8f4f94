import type { ReactNode } from "react";
import type { AppRouter } from "./router.tsx";

export interface AccountAuth {
  readonly isLoaded: boolean;
  readonly isSignedIn: boolean;
  readonly userId: string | null;
  readonly orgId: string | null;
}

/** The account's session lives around everything that the page shows. */
export function AppProviders({ children }: { router: AppRouter; children: ReactNode }) {
  return children;
}

export const useAccountAuth = (): AccountAuth => signedOut;

const signedOut: AccountAuth = { isLoaded: true, isSignedIn: false, userId: null, orgId: null };
