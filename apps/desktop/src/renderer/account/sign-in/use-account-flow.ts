import { useAuth, useClerk, useSignIn, useSignUp } from "@clerk/electron/react";
import { useEffect, useLayoutEffect, useState } from "react";
import { useStore } from "zustand";
import { api } from "../../lib/api.ts";
import { RENDERER_CHANNEL } from "../../lib/renderer-channel.ts";
import { openWebAddress } from "../../lib/web-address.ts";
import { finishLateLoad } from "../account-recovery.ts";
import { dropSignInCalls } from "../prepare-sdk.ts";
import { type AccountFlow, createAccountFlow } from "./account-flow.ts";
import type { AccountSdk } from "./account-sdk.ts";
import { readPasswordSettings } from "./password-settings.ts";

/** Outlives the screen: the user may look elsewhere while a code is on its way or the browser is open. */
let latest: AccountFlow | undefined;

export type AccountSignIn = ReturnType<typeof useAccountFlow>;

export function useAccountFlow() {
  const clerk = useClerk();
  const { signIn } = useSignIn();
  const { signUp } = useSignUp();
  // Where the service demands an organisation, nobody counts as signed in without one. It is made here.
  const { userId, sessionId } = useAuth({ treatPendingAsSignedOut: false });
  const sdk = { clerk, signIn, signUp };
  const [flow] = useState(() => {
    if (!latest || !isUnderWay(latest, sdk)) latest = openFlow(sdk);
    return latest;
  });

  useLayoutEffect(() => flow.update(sdk));
  useEffect(() => {
    if (userId && sessionId) flow.sessionChanged();
  }, [flow, userId, sessionId]);

  return {
    ...useStore(flow.state),
    ...flow.actions,
    passwordSettings: readPasswordSettings(clerk),
  };
}

function isUnderWay({ state }: AccountFlow, { clerk }: AccountSdk): boolean {
  const { step, busy } = state.getState();
  return busy || (!clerk.user && ["code", "password", "browser"].includes(step));
}

const openFlow = (sdk: AccountSdk): AccountFlow =>
  createAccountFlow({
    sdk,
    redirectUrl: RENDERER_CHANNEL.redirectUrl,
    finishLateLoad,
    dropCalls: dropSignInCalls,
    reopenBrowser: openWebAddress,
    reportSignIn: (email, identity) => {
      api.accountSignedIn(email, true, identity).catch(() => {});
    },
  });
