import { singleFlight } from "../../../shared/single-flight.ts";
import { type AccountClerk, noNavigate, type SdkUser } from "./account-sdk.ts";

/**
 * One thing that the user started. "launch" stands for the session that was there before, "left"
 * for a sign-in that the user gave up: no session belongs to it.
 */
export type AccountAttempt = { readonly id: number } & AttemptStart;

export type AttemptStart =
  | { readonly kind: "launch" | "browser" | "left" }
  | { readonly kind: "email"; readonly email: string };

interface Session {
  readonly id?: string | undefined;
  readonly user?: SdkUser | null | undefined;
}

export type Attempts = ReturnType<typeof createAttempts>;

export function createAttempts(clerk: () => AccountClerk) {
  let current: AccountAttempt = { id: 0, kind: "launch" };
  const emailSessions = new Set<string>();
  /** Once for each session: a second sign-out, which ends later, would take the next session away. */
  const signOut = singleFlight((which: { sessionId?: string }) =>
    clerk()
      .signOut(noNavigate, which)
      .catch(() => {}),
  );

  const ownsActiveSession = () => {
    const { session, user } = clerk();
    return sessionBelongsTo(current, { id: session?.id, user }, emailSessions);
  };

  return {
    current: () => current,
    isCurrent: ({ id }: AccountAttempt) => id === current.id,
    begin(start: AttemptStart): AccountAttempt {
      current = { id: current.id + 1, ...start };
      return current;
    },
    /** A session that was made with a code or a password can't be what a browser sign-in brought. */
    noteEmailSession: (id: string) => emailSessions.add(id),
    ownsActiveSession,
    /** Signs out a session that nobody asked for (any more). */
    dropStraySession() {
      const { user, session } = clerk();
      if (!user || ownsActiveSession()) return;
      signOut(session ? { sessionId: session.id } : {});
    },
    /** Ends with the sign-out that is under way. */
    whenDropped: async () => signOut.running(),
  };
}

function sessionBelongsTo(
  attempt: AttemptStart,
  session: Session,
  emailSessions: ReadonlySet<string>,
): boolean {
  switch (attempt.kind) {
    case "left":
      return false;
    case "launch":
    case "browser":
      return !session.id || !emailSessions.has(session.id);
    case "email": {
      const { primaryEmailAddress, emailAddresses = [] } = session.user ?? {};
      return [primaryEmailAddress, ...emailAddresses].some(
        (known) => known && sameAddress(known.emailAddress, attempt.email),
      );
    }
  }
}

const sameAddress = (one: string, other: string): boolean =>
  one.trim().toLowerCase() === other.trim().toLowerCase();
