import { useClerk, useSignIn, useSignUp } from "@clerk/electron/react";
import { useEffect, useLayoutEffect, useState } from "react";
import { useStore } from "zustand";
import { api } from "../../lib/bridge.ts";
import { RENDERER_CHANNEL } from "../../lib/renderer-channel.ts";
import { openWebAddress } from "../../lib/web-address.ts";
import { finishLateLoad } from "../account-recovery.ts";
import { useAccountAuth } from "../use-account-auth.ts";
import {
  type AccountFlowActions,
  type AccountFlowState,
  createAccountFlow,
} from "./account-flow.ts";
import { type PasswordSettings, readPasswordSettings } from "./password-settings.ts";

export interface AccountSignIn extends AccountFlowState, AccountFlowActions {
  readonly passwordSettings: PasswordSettings | null;
}

/** One sign-in for as long as its screens are shown. */
export function useAccountFlow(): AccountSignIn {
  const clerk = useClerk();
  const { signIn } = useSignIn();
  const { signUp } = useSignUp();
  const { userId, sessionId } = useAccountAuth();
  const sdk = { clerk, signIn, signUp };
  const [flow] = useState(() =>
    createAccountFlow({
      sdk,
      redirectUrl: RENDERER_CHANNEL.redirectUrl,
      finishLateLoad,
      reopenBrowser: openWebAddress,
      reportSignIn: (email, identity) => {
        api()
          .accountSignedIn(email, true, identity)
          .catch(() => {});
      },
    }),
  );

  useLayoutEffect(() => flow.update(sdk));
  useEffect(() => {
    if (userId && sessionId) flow.sessionChanged();
  }, [flow, userId, sessionId]);
  useEffect(() => flow.stop, [flow]);

  return {
    ...useStore(flow.state),
    ...flow.actions,
    passwordSettings: readPasswordSettings(clerk),
  };
}
