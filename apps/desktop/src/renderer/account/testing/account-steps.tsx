import { ClerkProvider, useAuth, useClerk, useSignIn, useSignUp } from "@clerk/electron/react";
import { createRoot } from "react-dom/client";
import { AccountSessionReporter } from "../account-session-reporter.tsx";
import { AccountTokenResponder } from "../account-token-responder.tsx";
import { prepareSdk } from "../prepare-sdk.ts";
import { SdkAccount } from "../sdk-account.tsx";
import { stayOnPage } from "../sign-in/account-sdk.ts";

/**
 * A page with the account and no screens. It publishes the calls that the application makes of the
 * authentication SDK as `steps`, so that a flow can make them one by one.
 */
function Steps() {
  const clerk = useClerk();
  const auth = useAuth();
  const { signIn } = useSignIn();
  const { signUp } = useSignUp();

  const code = ({ error }: { error: unknown }) =>
    (error as { errors?: { code: string }[] } | null)?.errors?.[0]?.code ?? error;

  const steps = {
    signIn: async (identifier: string) =>
      code(await signIn.create({ identifier, signUpIfMissing: true })),
    sendSignInCode: async () => code(await signIn.emailCode.sendCode()),
    enterSignInCode: async (digits: string) =>
      code(await signIn.emailCode.verifyCode({ code: digits })),
    finishSignIn: async () => code(await signIn.finalize({ navigate: () => {} })),
    signUp: async (emailAddress: string) => code(await signUp.create({ emailAddress })),
    transfer: async () => code(await signUp.create({ transfer: true })),
    sendSignUpCode: async () => code(await signUp.verifications.sendEmailCode()),
    enterSignUpCode: async (digits: string) =>
      code(await signUp.verifications.verifyEmailCode({ code: digits })),
    setPassword: async (password: string) => code(await signUp.password({ password })),
    finishSignUp: async () => code(await signUp.finalize({ navigate: () => {} })),
    signInWithGoogle: async () =>
      clerk.client?.signIn.authenticateWithRedirect({
        strategy: "oauth_google",
        redirectUrl: "orvanta://renderer/",
        redirectUrlComplete: "orvanta://renderer/",
        __internal_callbackParams: stayOnPage,
      }),
    createOrganization: async (name: string) => {
      const organization = await clerk.createOrganization({ name });
      await clerk.setActive({ organization: organization.id });
    },
    signOut: () => clerk.signOut(() => {}, { sessionId: clerk.session?.id }),
    state: async () => ({
      isLoaded: auth.isLoaded,
      email: clerk.user?.primaryEmailAddress?.emailAddress ?? null,
      organization: clerk.organization?.name ?? null,
      orgId: auth.orgId ?? null,
      signIn: signIn.status,
      isTransferable: signIn.isTransferable,
      signUp: signUp.status,
      missingFields: signUp.missingFields,
    }),
  };
  Object.assign(window, { steps });
  return null;
}

const publishableKey = new URLSearchParams(location.search).get("key") ?? "";
const root = document.getElementById("root");
if (!root) throw new Error("Root element not found");

prepareSdk(publishableKey);
createRoot(root).render(
  <ClerkProvider
    publishableKey={publishableKey}
    allowedRedirectProtocols={["orvanta:"]}
    routerPush={() => {}}
    routerReplace={() => {}}
    telemetry={false}
  >
    <SdkAccount>
      <AccountTokenResponder />
      <AccountSessionReporter />
    </SdkAccount>
    <Steps />
  </ClerkProvider>,
);
