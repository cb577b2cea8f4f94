/*
 * Starts, ends and expires sign-in attempts, and keeps the account that each one belongs to in
 * step. `connect` stores a new account and begins an attempt for it, `reconnect` begins one for an
 * existing account, and the page reaches an attempt through its ticket. Finishing, cancelling,
 * timing out and removing the account all go through `end`, which decides what becomes of the
 * account.
 */
import { randomUUID } from "node:crypto";
import { newTicket, type WaitingSignIn } from "../sign-in-page.ts";
import {
  type Account,
  type AccountBook,
  type Attempt,
  addressFor,
  inMinutes,
  isPast,
  SERVICES,
} from "./account-book.ts";

/** How accounts come and go. */
export function createSignIns(book: AccountBook) {
  const { accounts, attempts, actions, refusal } = book;

  const begin = (accountId: string): Attempt =>
    attempts.put({
      id: randomUUID(),
      accountId,
      phase: "waiting",
      ticket: newTicket(),
      expiresAt: inMinutes(5),
    });

  // A failed first sign-in leaves nothing behind, because its account is still `signing_in` and is
  // removed. A failed reconnect keeps the account, since `begin` doesn't touch the status it had.
  function end(attempt: Attempt, end: string): void {
    attempts.put({ ...attempt, phase: "ended", end });
    const account = accounts.get(attempt.accountId);
    if (account && end === "connected") {
      accounts.put({ ...account, status: "connected", address: addressFor(account) });
    } else if (account?.status === "signing_in") accounts.remove(account);
  }

  function allowing(action: string, accountId: string): Account {
    const account = accounts.get(accountId);
    if (!account) throw refusal("account_not_found", "The account is gone.");
    // The book decides what an account allows in its present state, so the operations here and the
    // list in the snapshot can't drift apart.
    if (book.shown(account).allowed.includes(action)) return account;
    throw refusal("not_allowed", "The account doesn't allow this now.");
  }

  return {
    connect(serviceId: string, given: unknown, redirect: string): Attempt {
      // An unknown service gives `undefined` here and is refused in the same way as a redirect
      // that the service lacks.
      if (!SERVICES.find(({ id }) => id === serviceId)?.redirects.includes(redirect)) {
        throw refusal("redirect_unsupported", "This service can't be connected that way.");
      }
      // A label that isn't a string becomes empty and falls under the same refusal as one made of
      // spaces.
      const label = typeof given === "string" ? given.trim() : "";
      if (!label || label.length > 40)
        throw refusal("label_invalid", "The label must have 1 to 40 characters.");
      // Labels are unique within a service, whatever their case: with "Work" at one service, "
      // work" is refused there but accepted at another.
      const isTaken = accounts
        .all()
        .some(
          (one) => one.serviceId === serviceId && one.label.toLowerCase() === label.toLowerCase(),
        );
      if (isTaken) throw refusal("label_taken", "The label is taken.");
      // The account goes in before its attempt, which needs the account's id.
      return begin(accounts.put({ id: randomUUID(), serviceId, label, status: "signing_in" }).id);
    },

    reconnect: (accountId: string): Attempt => begin(allowing("reconnect", accountId).id),

    cancel(attemptId: string) {
      const attempt = book.running().find(({ id }) => id === attemptId);
      if (!attempt) throw refusal("not_allowed", "The sign-in is already over.");
      end(attempt, "cancelled");
    },

    dismiss: (accountId: string) => accounts.remove(allowing("dismiss", accountId)),

    remove(accountId: string) {
      const account = allowing("remove", accountId);
      const attempt = book.running().find((one) => one.accountId === accountId);
      if (attempt) end(attempt, "account_removed");
      // Pending actions can no longer be carried out without the account. Those already
      // dispatching or closed keep their status.
      for (const action of actions.all()) {
        const isWaiting = action.accountId === accountId && action.status === "pending";
        if (isWaiting) actions.put({ ...action, status: "cancelled" });
      }
      // A provider that doesn't answer can't confirm that the access has ended.
      if (account.status !== "unreachable") accounts.remove(account);
      else accounts.put({ ...account, status: "removed_revoke_unconfirmed" });
    },

    waitingFor(ticket: string): WaitingSignIn | undefined {
      // Ended attempts aren't among the running ones, so a ticket stops working as soon as its
      // sign-in is allowed, denied or timed out.
      const attempt = book.running().find((one) => one.ticket === ticket);
      const serviceId = attempt && accounts.get(attempt.accountId)?.serviceId;
      const service = SERVICES.find(({ id }) => id === serviceId);
      if (!attempt || !service) return undefined;
      return {
        title: service.title,
        finish: (isAllowed) => end(attempt, isAllowed ? "connected" : "cancelled"),
      };
    },

    expire() {
      for (const attempt of book.running())
        if (isPast(attempt.expiresAt)) end(attempt, "timed_out");
    },
  };
}
