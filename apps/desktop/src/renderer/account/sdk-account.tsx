import { useAuth, useClerk, useUser } from "@clerk/electron/react";
import { type ReactNode, useEffect, useEffectEvent } from "react";
import { type AccountAuth, AccountContext, SIGNED_OUT } from "./use-account-auth.ts";
import { hasLeft } from "./user-sign-out.ts";

/** Hands on what the SDK knows of the account, so that no other part has to load the SDK. */
export function SdkAccount({ children }: { children: ReactNode }) {
  const auth = useSdkAuth();
  const email = useUser().user?.primaryEmailAddress?.emailAddress;
  const isLeft = hasLeft(auth.sessionId);
  const endSession = useEffectEvent(() => auth.signOut().catch(() => {}));
  useEffect(() => {
    if (isLeft) endSession();
  }, [isLeft]);
  return <AccountContext value={isLeft ? SIGNED_OUT : { auth, email }}>{children}</AccountContext>;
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
    },
  };
}
