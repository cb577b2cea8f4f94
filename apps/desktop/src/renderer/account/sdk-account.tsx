import { useAuth, useClerk, useUser } from "@clerk/electron/react";
import type { ReactNode } from "react";
import { ACCOUNT_TOKEN_KEY } from "../../shared/account.ts";
import { type AccountAuth, AccountContext } from "./use-account-auth.ts";

/** Hands on what the SDK knows of the account, so that no other part has to load the SDK. */
export function SdkAccount({ children }: { children: ReactNode }) {
  const auth = useSdkAuth();
  const email = useUser().user?.primaryEmailAddress?.emailAddress;
  return <AccountContext value={{ auth, email }}>{children}</AccountContext>;
}

/** The SDK's own way to what it keeps on the disk, which it never clears by itself. */
interface SdkStorage {
  readonly tokenCache: { clearToken(key: string): Promise<void> };
}

function useSdkAuth(): AccountAuth {
  const auth = useAuth();
  const { setActive } = useClerk();
  return {
    ...auth,
    async signOut() {
      try {
        // With a callback the SDK leaves the user on the screen.
        await auth.signOut(() => {});
      } catch {
        // Without an answer of the service the SDK would go on looking for who is here, for good.
        await setActive({ session: null });
      }
      // Out of the service's reach the session lives on, and the next start would be signed in again.
      const storage: SdkStorage = Reflect.get(window, "__clerk_internal_electron");
      await storage.tokenCache.clearToken(ACCOUNT_TOKEN_KEY);
    },
  };
}
