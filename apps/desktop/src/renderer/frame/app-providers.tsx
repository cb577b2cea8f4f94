import { ClerkProvider } from "@clerk/electron/react";
import type { ReactNode } from "react";
import { AccountRecovery } from "../account/account-recovery.ts";
import { AccountSessionReporter } from "../account/account-session-reporter.tsx";
import { AccountTokenResponder } from "../account/account-token-responder.tsx";
import { prepareSdk } from "../account/prepare-sdk.ts";
import { SdkAccount } from "../account/sdk-account.tsx";
import { api } from "../lib/api.ts";
import { RENDERER_CHANNEL } from "../lib/renderer-channel.ts";
import type { AppRouter } from "./routes/router.tsx";
import { splitHref } from "./routes/split-href.ts";

prepareSdk(api.accountKey);

const SIGN_IN_PATH = "/account";

/** The account's session lives around everything that the page shows. */
export function AppProviders({ router, children }: { router: AppRouter; children: ReactNode }) {
  const open = (link: string, replace?: boolean) => {
    const target = splitHref(link, replace);
    // After a sign-in the SDK would begin anew. The sign-in page leads on by itself, once it knows
    // that the session is wanted and complete, and a user who has left it is busy elsewhere.
    return target.to === "/" ? undefined : router.navigate(target);
  };
  return (
    <ClerkProvider
      publishableKey={api.accountKey}
      allowedRedirectProtocols={[`${RENDERER_CHANNEL.scheme}:`]}
      signInUrl={SIGN_IN_PATH}
      signUpUrl={SIGN_IN_PATH}
      afterSignOutUrl="/"
      routerPush={(link) => open(link)}
      routerReplace={(link) => open(link, true)}
      telemetry={false}
      // Otherwise a call that never left the computer counts as done.
      experimental={{ rethrowOfflineNetworkErrors: true }}
    >
      <AccountRecovery />
      <SdkAccount>
        <AccountTokenResponder />
        <AccountSessionReporter />
        {children}
      </SdkAccount>
    </ClerkProvider>
  );
}
