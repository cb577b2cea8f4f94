/**
 * What the sign-in uses of the account service's SDK. Its sign-in and sign-up answer with an error
 * instead of failing; a call can still fail outright, without a network for instance.
 */
export interface AccountSdk {
  readonly clerk: AccountClerk;
  readonly signIn: SignInResource;
  readonly signUp: SignUpResource;
}

export interface SdkAnswer {
  readonly error: unknown;
}

/** Keeps the SDK from moving the page by itself. */
export const noNavigate = async () => {};

/** Otherwise the SDK would open the service's own web pages for whatever a sign-in still lacks. */
export const stayOnPage = {
  __internal_navigate: noNavigate,
  __internal_navigateOnSetActive: noNavigate,
};

interface Completable {
  readonly createdSessionId: string | null;
  finalize(options: { navigate: () => void }): Promise<SdkAnswer>;
}

export interface SignInResource extends Completable {
  readonly status: string | null;
  readonly isTransferable: boolean;
  readonly emailCode: {
    sendCode(): Promise<SdkAnswer>;
    verifyCode(attempt: { code: string }): Promise<SdkAnswer>;
  };
  create(start: { identifier: string; signUpIfMissing: boolean }): Promise<SdkAnswer>;
  reset(): Promise<SdkAnswer>;
}

export interface SignUpProgress {
  readonly id?: string | undefined;
  readonly status: string | null;
  readonly missingFields: readonly string[];
  readonly emailAddress: string | null;
}

export interface SignUpResource extends Completable, SignUpProgress {
  readonly verifications: {
    sendEmailCode(): Promise<SdkAnswer>;
    verifyEmailCode(attempt: { code: string }): Promise<SdkAnswer>;
  };
  create(start: { emailAddress: string } | { transfer: boolean }): Promise<SdkAnswer>;
  password(choice: { password: string }): Promise<SdkAnswer>;
}

export interface SdkUser {
  readonly id: string;
  readonly primaryEmailAddress: { readonly emailAddress: string } | null;
  readonly emailAddresses: readonly { readonly emailAddress: string }[];
  readonly organizationMemberships: readonly { readonly organization: { readonly id: string } }[];
  /** Reads all of it anew. */
  reload(): Promise<unknown>;
}

export interface AccountClerk {
  readonly user?: SdkUser | null | undefined;
  readonly session?: { readonly id: string } | null | undefined;
  readonly organization?: { readonly id: string } | null | undefined;
  readonly client?:
    | {
        /** Those that the service knows of. */
        readonly signedInSessions: readonly object[];
        reload(): Promise<unknown>;
        readonly signIn: {
          readonly status: string | null;
          readonly firstFactorVerification: {
            readonly status: string | null;
            /** Where the browser signs the user in. */
            readonly externalVerificationRedirectURL?: URL | null;
          };
          authenticateWithRedirect(way: BrowserSignIn): Promise<void>;
        };
        readonly signUp: SignUpProgress;
      }
    | undefined;
  setActive(choice: { organization: string }): Promise<void>;
  createOrganization(start: { name: string }): Promise<{ readonly id: string }>;
  signOut(navigate: () => void, options: { sessionId?: string }): Promise<void>;
}

export interface BrowserSignIn {
  readonly strategy: "oauth_google" | "oauth_apple";
  readonly redirectUrl: string;
  readonly redirectUrlComplete: string;
  /** How the SDK goes on once the browser is back. */
  readonly __internal_callbackParams: typeof stayOnPage;
}

export const needsPassword = ({ status, missingFields }: SignUpProgress): boolean =>
  status === "missing_requirements" && missingFields.includes("password");

/** More than a code or a provider's word, which is possible only on the web. */
export const needsExtraCheck = ({ status }: { readonly status: string | null }): boolean =>
  status === "needs_second_factor" || status === "needs_client_trust";
