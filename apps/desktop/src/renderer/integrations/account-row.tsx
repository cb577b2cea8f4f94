/*
 * Draws one connected account with its status, its buttons and the failure of its last command. A
 * click goes through run to the accounts store, except that removing asks a question first. The
 * store's busy and rowError are shared by all rows, so one running command disables the buttons
 * everywhere, while a failure shows only under the account it belongs to. After a failure, the
 * focus returns to the row that was used.
 */
import { useEffect, useRef, useState } from "react";
import type { ConnectedAccount } from "../../shared/connected-accounts.ts";
import { useToastIfLeft } from "../asking/use-refusal.ts";
import { focusUnlessWriting } from "../hands/focus-unless-writing.ts";
import type { StartSignIn } from "../hq-state/account-sign-in.ts";
import { useConnectedAccountsStore, useSignInBusy } from "../hq-state/connected-accounts-store.ts";
import { Button } from "../ui/button.tsx";
import { FailureNotice } from "../ui/failure-notice.tsx";
import { Question } from "../ui/question.tsx";
import { StatusDot } from "../ui/status-dot.tsx";
import { ACTION_TEXT, accountName, accountStatus, type RowAction } from "./account-words.ts";

interface AccountRowProps {
  account: ConnectedAccount;
  actions: readonly RowAction[];
  startSignIn: StartSignIn;
  /** "Sign in again" is what the card is about. */
  primary: boolean;
  /** Called before the row or its buttons vanish: the focus must not go on to a "Send". */
  onGone: () => void;
}

export function AccountRow({ account, actions, startSignIn, primary, onGone }: AccountRowProps) {
  const { id: accountId, label, address, attemptId } = account;
  // Compared with this account's id for aria-busy, but any value other than null disables the
  // buttons.
  const busy = useConnectedAccountsStore((state) => state.busy);
  const error = useConnectedAccountsStore(({ rowError }) =>
    rowError?.accountId === accountId ? rowError.message : null,
  );
  const isSignInBusy = useSignInBusy();
  const [isAsking, setAsking] = useState(false);
  const buttons = useRef<HTMLDivElement>(null);
  // Handed to the question as its asker. The button itself is unmounted while the question is
  // open.
  const removeButton = useRef<HTMLButtonElement>(null);
  // Set by run and read by the effect. Without it, a row that mounts with an older error in the
  // store would pull the focus to itself.
  const hasActed = useRef(false);
  const sayIfLeft = useToastIfLeft();
  const name = accountName(account);
  const { text, tone, pulsing } = accountStatus(account);

  // Waits for busy to end, because a disabled button can't take the focus. Clearing the flag lets
  // one action move it only once, to the row's first button, which needn't be the one that was
  // pressed.
  useEffect(() => {
    if (!error || busy || !hasActed.current) return;
    hasActed.current = false;
    focusUnlessWriting(buttons.current?.querySelector("button"));
  }, [error, busy]);

  async function run(action: RowAction) {
    const { command } = useConnectedAccountsStore.getState();
    hasActed.current = true;
    if (action === "reconnect") {
      // Loopback fits here because rowActions lets "reconnect" through only when the offer is
      // "here".
      await startSignIn({ type: action, accountId, redirect: "loopback" });
    } else if (action === "cancel_sign_in") {
      onGone();
      // A cancel names the attempt, not the account. With no attemptId, no command is sent.
      if (attemptId) await command(accountId, { type: action, attemptId });
    } else {
      // Both "remove" and "dismiss" end up here. Only the first has a question to close.
      setAsking(false);
      onGone();
      await command(accountId, { type: action, accountId });
    }
    // Read afresh from the store, since the error of this render dates from before the command.
    const { rowError } = useConnectedAccountsStore.getState();
    // The name goes in front because away from the row the message alone wouldn't tell which
    // account failed. Null if there is no error or it belongs to another account.
    sayIfLeft(rowError?.accountId === accountId ? `${name}: ${rowError.message}` : null);
  }

  return (
    <li aria-busy={busy === accountId} className="flex flex-col gap-2">
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <div className="min-w-0 flex-1 basis-40">
          <p className="flex gap-2">
            <span title={label} className="max-w-full shrink-0 truncate font-medium">
              {label}
            </span>
            {address && (
              <span title={address} className="truncate text-ink-muted">
                {address}
              </span>
            )}
          </p>
          <p className="flex items-baseline gap-2 text-ink-muted text-small">
            <span aria-hidden="true" className="flex -translate-y-px">
              <StatusDot tone={tone} label={text} pulsing={pulsing} />
            </span>
            {text}
          </p>
        </div>
        <div ref={buttons} className="flex gap-2 empty:hidden">
          {!isAsking &&
            actions.map((action) => (
              <Button
                key={action}
                ref={action === "remove" ? removeButton : undefined}
                size="small"
                look={action !== "reconnect" ? "quiet" : primary ? "primary" : "secondary"}
                aria-label={`${ACTION_TEXT[action]}: ${name}`}
                disabled={busy !== null || (action === "reconnect" && isSignInBusy)}
                onClick={() => (action === "remove" ? setAsking(true) : run(action))}
              >
                {ACTION_TEXT[action]}
              </Button>
            ))}
        </div>
      </div>
      {account.status === "removed_revoke_unconfirmed" && (
        <p className="text-ink-muted text-small">
          At the provider, remove the access you gave orvanta. Then dismiss this row
          {actions.includes("dismiss") ? "." : " in Settings > Connectors."}
        </p>
      )}
      {isAsking && (
        <Question
          label={`Remove ${name}`}
          yes="Remove"
          no="Keep"
          asker={removeButton}
          onYes={() => run("remove")}
          onNo={() => setAsking(false)}
          className="rounded-control bg-raised p-3"
        >
          Remove {name}? The HQ deletes this sign-in and asks the provider to end it. Agents lose
          this account.
        </Question>
      )}
      <FailureNotice>{error}</FailureNotice>
    </li>
  );
}
