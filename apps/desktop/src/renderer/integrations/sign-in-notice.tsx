/*
 * Shows how far one sign-in has come, from "sending" and "open" to "ended", or "unsent" when it
 * never started. The sign-in comes in as a prop, while the wording is made inside a store
 * selector, since it may need an account's label from the snapshot. Retrying and closing go
 * through the store, whose change then brings the next phase or takes the notice away.
 */
import { Check, X } from "lucide-react";
import { type RefObject, useEffect } from "react";
import type { ConnectedAccountsSnapshot } from "../../shared/connected-accounts.ts";
import type { FollowedSignIn } from "../hq-state/account-sign-in.ts";
import { useConnectedAccountsStore } from "../hq-state/connected-accounts-store.ts";
import { Button } from "../ui/button.tsx";
import { FailureNotice } from "../ui/failure-notice.tsx";
import { IconButton } from "../ui/icon-button.tsx";
import { Notice } from "../ui/notice.tsx";
import { Spinner } from "../ui/spinner.tsx";
import { signInEndText } from "./account-words.ts";

interface SignInNoticeProps {
  signIn: FollowedSignIn;
  /**
   * Belongs to the parent, which focuses the notice itself after its form has closed.
   */
  ref: RefObject<HTMLDivElement | null>;
  /** The button that starts a sign-in is switched off by it, and would lose the focus. */
  takesFocus: boolean;
  onGone: () => void;
}

/** How the sign-in in the browser is getting on. */
export function SignInNotice({ signIn, ref, takesFocus, onGone }: SignInNoticeProps) {
  // The selector gives a string, so a new snapshot draws the notice again only if the wording
  // changes.
  const text = useConnectedAccountsStore(({ snapshot }) => noticeText(signIn, snapshot));
  const { phase } = signIn;
  const isRunning = phase === "sending" || phase === "open";
  const hasConnected = phase === "ended" && signIn.end === "connected";
  // True during "sending" only, so the effect below takes the focus once as a sign-in starts and
  // doesn't pull it back in later phases.
  const wantsFocus = phase === "sending" && takesFocus;

  useEffect(() => {
    if (wantsFocus) ref.current?.focus();
  }, [wantsFocus, ref]);

  const retry = () => void useConnectedAccountsStore.getState().retrySignIn();
  // The close button goes away with the notice, so the focus moves on before the store drops the
  // sign-in.
  const close = () => {
    onGone();
    useConnectedAccountsStore.getState().clearSignIn();
  };

  // "sending" offers nothing, "open" only the page again, "unsent" a retry and closing, and
  // "ended" only closing.
  const action = (
    <>
      {(phase === "open" || phase === "unsent") && (
        <Button size="small" onClick={retry}>
          {phase === "open" ? "Open the sign-in page again" : "Try again"}
        </Button>
      )}
      {!isRunning && (
        <IconButton label="Close this message" size="small" onClick={close}>
          <X />
        </IconButton>
      )}
    </>
  );
  // This element stays the same while the notice inside it changes kind, so a focus that rests on
  // it outlives the change of phase.
  return (
    <div ref={ref} tabIndex={-1} className="outline-none">
      {phase === "unsent" ? (
        <FailureNotice action={action}>{text}</FailureNotice>
      ) : (
        <Notice role="status" tone={hasConnected ? "good" : "neutral"} action={action}>
          <span className="flex items-center gap-2">
            {isRunning && <Spinner />}
            {hasConnected && <Check aria-hidden="true" className="size-4 shrink-0" />}
            {text}
          </span>
        </Notice>
      )}
    </div>
  );
}

function noticeText(signIn: FollowedSignIn, snapshot: ConnectedAccountsSnapshot | null): string {
  const { operation } = signIn;
  switch (signIn.phase) {
    case "sending":
      return "Opening the sign-in page in your browser…";
    case "unsent":
      return `${signIn.message} The sign-in did not start.`;
    case "open": {
      // A new connection has its label in the operation. Otherwise the label is looked up by
      // account id, and "the account" stands in when there is no snapshot or no such account.
      const label =
        operation.type === "connect"
          ? operation.label
          : snapshot?.accounts.find(({ id }) => id === operation.accountId)?.label;
      return `Finish signing in to ${label ?? "the account"} in your browser.`;
    }
    case "ended":
      return signInEndText(signIn.end, signIn.attemptId, snapshot);
  }
}
