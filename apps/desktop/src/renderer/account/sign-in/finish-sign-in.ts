import type { AccountIdentity } from "../../../shared/account.ts";
import { SessionChangedError } from "./account-messages.ts";
import type { AccountClerk, SdkUser } from "./account-sdk.ts";
import type { AccountAttempt, Attempts } from "./attempts.ts";
import { withTimeLimit } from "./time-limit.ts";

const DEFAULT_ORGANIZATION_NAME = "My crewlet";

export function createFinisher(deps: {
  clerk: () => AccountClerk;
  attempts: Attempts;
  reportSignIn: (email: string, identity: AccountIdentity) => void;
  onDone: () => void;
  /** Only for the attempt that is still current. */
  onFailed: (error: unknown) => void;
}) {
  const { clerk, attempts } = deps;
  /** The attempt whose session is taken up here, once it has one. */
  let claimed: { readonly id: number; readonly run?: Promise<void> } | null = null;
  let created: { readonly userId: string; readonly orgId: string } | null = null;
  /** The service has made one, perhaps, without its answer arriving. */
  let isCreationUnanswered = false;

  const release = ({ id }: AccountAttempt) => {
    if (claimed?.id === id) claimed = null;
  };

  /**
   * The one that every later sign-in takes. The list lags behind the one that was made here, and a second
   * try must not make another.
   */
  function organizationOf({ id }: SdkUser): string | undefined {
    const listed = clerk().user?.organizationMemberships.map(({ organization }) => organization.id);
    const isLate = created?.userId === id && !listed?.includes(created.orgId);
    return isLate ? created?.orgId : listed?.[0];
  }

  async function createOrganization(owner: SdkUser): Promise<void> {
    isCreationUnanswered = true;
    // Its late answer still counts for the next try.
    const creating = clerk().createOrganization({ name: DEFAULT_ORGANIZATION_NAME });
    const noted = creating.then(({ id }) => {
      isCreationUnanswered = false;
      created = { userId: owner.id, orgId: id };
    });
    await withTimeLimit(noted);
  }

  async function complete(attempt: AccountAttempt, owner: SdkUser, sessionId: string) {
    const assertCurrentSession = () => {
      const { user, session } = clerk();
      const isSame = user?.id === owner.id && session?.id === sessionId;
      if (!isSame || !attempts.isCurrent(attempt) || !attempts.ownsActiveSession()) {
        throw new SessionChangedError();
      }
    };
    if (isCreationUnanswered) await withTimeLimit(owner.reload());
    assertCurrentSession();
    // Every HQ belongs to an organisation, so each user gets one at the sign-in.
    if (!clerk().organization) {
      if (!organizationOf(owner)) await createOrganization(owner);
      assertCurrentSession();
      // The browser repeats a request whose connection broke, so two may have been made.
      const organization = organizationOf(owner);
      if (organization) await withTimeLimit(clerk().setActive({ organization }));
      assertCurrentSession();
    }

    const { user, organization } = clerk();
    const email = user?.primaryEmailAddress?.emailAddress;
    // The page reports a session that was there at the launch by itself.
    if (attempt.kind === "launch" || !email) return;
    if (!organization) throw new SessionChangedError();
    deps.reportSignIn(email, { sessionId, orgId: organization.id });
  }

  function fail(attempt: AccountAttempt, error: unknown) {
    release(attempt);
    const isCurrent = attempts.isCurrent(attempt);
    if (isCurrent && attempt.kind === "browser" && error instanceof SessionChangedError) {
      attempts.begin({ kind: "left" });
    }
    attempts.dropStraySession();
    if (isCurrent) deps.onFailed(error);
  }

  return {
    /** From a session to a user with an organisation; a second call joins the first. */
    finish(attempt: AccountAttempt): Promise<void> {
      if (claimed?.id === attempt.id && claimed.run) return claimed.run;
      const { user, session } = clerk();
      if (!user || !session) {
        // The page calls again when the SDK knows both.
        release(attempt);
        return Promise.resolve();
      }
      const run = complete(attempt, user, session.id).then(deps.onDone, (error) =>
        fail(attempt, error),
      );
      claimed = { id: attempt.id, run };
      return run;
    },
    /** Claims the session that an attempt is about to get, before anyone else sees it. */
    claim({ id }: AccountAttempt) {
      claimed = { id };
    },
    release,
    isClaimed: ({ id }: AccountAttempt) => claimed?.id === id,
  };
}
