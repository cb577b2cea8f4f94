import { useAuth, useUser } from "@clerk/electron/react";
import type { ReactNode } from "react";
import { AccountContext } from "./use-account-auth.ts";

/** Hands on what the SDK knows of the account, so that whoever asks needn't load the SDK. */
export function SdkAccount({ children }: { children: ReactNode }) {
  const auth = useAuth();
  const email = useUser().user?.primaryEmailAddress?.emailAddress;
  return <AccountContext value={{ auth, email }}>{children}</AccountContext>;
}
