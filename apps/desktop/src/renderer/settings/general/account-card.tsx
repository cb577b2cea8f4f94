/*
 * Shows who is signed in, with a button to sign out, or else a way to sign in. `showsUser` chooses
 * between the two from the account state and from a sign-out under way. When the account can't be
 * reached, a plain message takes the place of the sign-in link.
 */
import { Link } from "@tanstack/react-router";
import { useRef } from "react";
import { ACCOUNT_AWAY, useIsAccountAway } from "../../account/account-recovery.ts";
import { useAccountAuth, useAccountEmail } from "../../account/use-account-auth.ts";
import { useSignOut } from "../../account/user-sign-out.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { Button, buttonClass } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { Reading } from "../../ui/read-state.tsx";

export function AccountCard() {
  const auth = useAccountAuth();
  const email = useAccountEmail();
  const signOut = useSignOut();
  const signingOut = useWrite(["You", "signed out"], "We could not sign you out. Try again.");
  const isAway = useIsAccountAway();

  // A sign-in that was left before its end has no organisation yet, and the way to it ends it. While
  // a sign-out runs, the SDK knows of nobody for a moment.
  const showsUser = Boolean((auth.isSignedIn && auth.orgId) || signingOut.busy);
  const signIn = useRef<HTMLAnchorElement>(null);
  // The sign-out button goes away with the user, so the link that replaces it is named as the
  // place for the focus.
  useFocusAfter(showsUser, signIn);
  const lastEmail = useRef(email);
  // Written only when there is an address, so the line keeps the last one while a sign-out runs
  // and `email` may already be empty.
  if (email) lastEmail.current = email;
  return (
    <TitledCard level={3} title="Account">
      <div className="flex min-h-8 flex-wrap items-center justify-between gap-x-4 gap-y-2">
        {showsUser && (
          <>
            <p className="wrap-anywhere min-w-0">Signed in as {lastEmail.current}</p>
            <Button busy={signingOut.busy} onClick={() => signingOut.run(signOut)}>
              Sign out
            </Button>
          </>
        )}
        {!showsUser && isAway && <p>{ACCOUNT_AWAY}</p>}
        {!showsUser && !isAway && (
          <>
            {auth.isLoaded ? <p>Not signed in</p> : <Reading>Checking your account…</Reading>}
            <Link ref={signIn} to="/account" className={buttonClass("primary")}>
              Sign in
            </Link>
          </>
        )}
      </div>
      <FailureLine>{signingOut.failure}</FailureLine>
    </TitledCard>
  );
}
