import { useAuth, useUser } from "@clerk/electron/react";
import { type ReactNode, useEffect, useEffectEvent } from "react";
import { AccountContext, SIGNED_OUT } from "./use-account-auth.ts";
import { hasLeft } from "./user-sign-out.ts";

/** Hands on what the SDK knows of the account, so that whoever asks needn't load the SDK. */
export function SdkAccount({ children }: { children: ReactNode }) {
  const auth = useAuth();
  const email = useUser().user?.primaryEmailAddress?.emailAddress;
  const isLeft = hasLeft(auth.sessionId);
  const endSession = useEffectEvent(() => auth.signOut(() => {}).catch(() => {}));
  useEffect(() => {
    if (isLeft) endSession();
  }, [isLeft]);
  return <AccountContext value={isLeft ? SIGNED_OUT : { auth, email }}>{children}</AccountContext>;
}
