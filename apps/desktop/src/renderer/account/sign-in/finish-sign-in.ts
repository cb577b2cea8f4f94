import type { AccountIdentity } from "../../../shared/account.ts";
import { SessionChangedError } from "./account-messages.ts";
import type { AccountClerk, SdkUser } from "./account-sdk.ts";
import type { AccountAttempt, Attempts } from "./attempts.ts";
import { ensureOrganization, type Member } from "./ensure-organization.ts";
import { withTimeLimit } from "./time-limit.ts";

export interface Finisher {
  /** From a session to a user with an organisation; a second call joins the first. */
  finish(attempt: AccountAttempt): Promise<void>;
  /** Claims the session that an attempt is about to get, before anyone else sees it. */
  claim(attempt: AccountAttempt): void;
  release(attempt: AccountAttempt): void;
  isClaimed(attempt: AccountAttempt): boolean;
}

export interface FinisherDeps {
  readonly clerk: () => AccountClerk;
  readonly attempts: Attempts;
  readonly reportSignIn: (email: string, identity: AccountIdentity) => void;
  readonly onDone: () => void;
  /** Only for the attempt that is still current. */
  readonly onFailed: (error: unknown) => void;
}

export function createFinisher(deps: FinisherDeps): Finisher {
  const { clerk, attempts } = deps;
  /** The attempt whose session is taken up here, once it has one. */
  let claimed: { readonly id: number; readonly run?: Promise<void> } | null = null;
  /** A membership list lags behind, and a second try must not make a second organisation. */
  let created: { readonly userId: string; readonly orgId: string } | null = null;
  /** The service has made one, perhaps, without its answer arriving. */
  let isCreationUnanswered = false;

  const release = ({ id }: AccountAttempt) => {
    if (claimed?.id === id) claimed = null;
  };

  const userWithCreatedOrganization = (): Member | null => {
    const { user } = clerk();
    if (!user || user.id !== created?.userId) return user ?? null;
    const { orgId: id } = created;
    const memberships = user.organizationMemberships;
    if (memberships.some(({ organization }) => organization.id === id)) return user;
    return { organizationMemberships: [{ organization: { id } }, ...memberships] };
  };

  async function complete(attempt: AccountAttempt, owner: SdkUser, sessionId: string) {
    const assertCurrentSession = () => {
      const { user, session } = clerk();
      const isSame = user?.id === owner.id && session?.id === sessionId;
      if (!isSame || !attempts.isCurrent(attempt) || !attempts.ownsActiveSession()) {
        throw new SessionChangedError();
      }
    };
    if (isCreationUnanswered) await withTimeLimit(owner.reload());
    await ensureOrganization(
      {
        get user() {
          return userWithCreatedOrganization();
        },
        get organization() {
          return clerk().organization;
        },
        setActive: (choice) => withTimeLimit(clerk().setActive(choice)),
        createOrganization(start) {
          isCreationUnanswered = true;
          return withTimeLimit(
            // Its late answer still counts for the next try.
            clerk()
              .createOrganization(start)
              .then((organization) => {
                isCreationUnanswered = false;
                created = { userId: owner.id, orgId: organization.id };
                return organization;
              }),
          );
        },
      },
      assertCurrentSession,
    );
    assertCurrentSession();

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
    finish(attempt) {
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
    claim: ({ id }) => {
      claimed = { id };
    },
    release,
    isClaimed: ({ id }) => claimed?.id === id,
  };
}
