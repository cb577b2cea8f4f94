import { ClerkProvider } from "@clerk/electron/react";
import type { ReactNode } from "react";
import { AccountRecovery } from "../account/account-recovery.ts";
import { AccountSessionReporter } from "../account/account-session-reporter.tsx";
import { AccountTokenResponder } from "../account/account-token-responder.tsx";
import { api } from "../lib/bridge.ts";
import { RENDERER_CHANNEL } from "../lib/renderer-channel.ts";
import type { AppRouter } from "./routes/router.tsx";
import { splitHref } from "./routes/split-href.ts";

/** The account's session lives around everything that the page shows. */
export function AppProviders({ router, children }: { router: AppRouter; children: ReactNode }) {
  const { accountKey } = api();
  // Without an account service everything works as signed out.
  if (!accountKey) return children;
  return (
    <ClerkProvider
      publishableKey={accountKey}
      allowedRedirectProtocols={[`${RENDERER_CHANNEL.scheme}:`]}
      signInUrl="/account"
      signUpUrl="/account"
      afterSignOutUrl="/"
      routerPush={(link) => router.navigate(splitHref(link))}
      routerReplace={(link) => router.navigate(splitHref(link, true))}
      telemetry={false}
      // Otherwise a call that never left the computer counts as done.
      experimental={{ rethrowOfflineNetworkErrors: true }}
    >
      <AccountRecovery />
      <AccountTokenResponder />
      <AccountSessionReporter />
      {children}
    </ClerkProvider>
  );
}
