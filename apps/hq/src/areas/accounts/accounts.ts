/*
 * Joins sign-ins, held actions and the sign-in page into one area over a shared account book. A
 * command is run once per request id and answered with a fresh snapshot, plus the page address if
 * its sign-in is still running. Requests first pass through `upToDate`, which ends overdue
 * attempts and actions, so that handlers work on a book already brought up to the present. What
 * the user must settle is worked out from that same book.
 */
import type { AccountCommandResult } from "@orvanta/desktop/shared/connected-accounts.ts";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { invalid } from "../../failure.ts";
import type { Call } from "../../http/routes.ts";
import { createScriptTimers } from "../../lib/script-timers.ts";
import { type Body, text } from "../../routes/fields.ts";
import { openRecords } from "../../store/records.ts";
import type { Area, HqCore, Need } from "../area.ts";
import { openSignInPage } from "../sign-in-page.ts";
import { openAccountBook } from "./account-book.ts";
import { accountScenarios } from "./account-scenarios.ts";
import { createHeldActions } from "./held-actions.ts";
import { createSignIns } from "./sign-ins.ts";

/** The user's accounts at three made-up services, and the sends and deletes held for a yes. */
export function openAccounts(core: HqCore): Area {
  // Sign-ins and held actions write to this one book, which is how removing an account can also
  // cancel its pending actions.
  const book = openAccountBook(core);
  const signIns = createSignIns(book);
  const held = createHeldActions(book, createScriptTimers(core.trials));
  // Keyed by request id. Operations that start no sign-in store an entry too, without an
  // `attemptId`, and that entry is what marks them as done.
  const answered = openRecords<{ attemptId?: string }>(core.database, "account-request");

  /** No timer watches the deadlines: they are applied when a client asks. */
  const upToDate =
    <Args extends unknown[], Result>(read: (...args: Args) => Result) =>
    (...args: Args): Result => {
      signIns.expire();
      held.expire();
      return read(...args);
    };

  // Looking up a ticket also applies the deadlines first, so a page used after its attempt has run
  // out finds nothing to finish.
  const page = openSignInPage(core, "accounts", upToDate(signIns.waitingFor));

  /** Gives the id of the sign-in attempt that it started, if it did. */
  function run(operation: Body): string | undefined {
    const field = (name: string) => text(operation, name);
    const type = field("type");
    if (type === "connect") {
      return signIns.connect(field("serviceId"), operation.label, field("redirect")).id;
    }
    if (type === "reconnect") return signIns.reconnect(field("accountId")).id;
    if (type === "cancel_sign_in") signIns.cancel(field("attemptId"));
    else if (type === "dismiss") signIns.dismiss(field("accountId"));
    else if (type === "remove") signIns.remove(field("accountId"));
    else if (type === "confirm_action") held.confirm(field("actionId"), field("digest"));
    else if (type === "deny_action") held.deny(field("actionId"));
    else throw invalid("The operation is not known.");
    return undefined;
  }

  function command({ body }: Call): AccountCommandResult {
    const requestId = text(body, "requestId");
    // `run` comes before `put`, so an operation that throws stores nothing and its request id can
    // be tried again. Once stored, a repeat skips `run`: a second connect with the id "same" gets
    // the first attempt instead of being refused for a taken label.
    const { attemptId } =
      answered.get(requestId) ??
      answered.put(requestId, { attemptId: run(isRecord(body.operation) ? body.operation : {}) });
    // A repeat that comes after the sign-in has ended finds no running attempt and is answered
    // without `signIn`.
    const attempt = book.running().find(({ id }) => id === attemptId);
    return {
      snapshot: book.snapshot(),
      signIn: attempt && {
        attemptId: attempt.id,
        expiresAt: attempt.expiresAt,
        authorizeUrl: page.address(attempt.ticket),
      },
    };
  }

  const expiredAccounts = () =>
    book.accounts.all().flatMap(({ id, label, status, noticed }): Need[] => {
      // `noticed` supplies both the agent and the time of the need, so an account without it can't
      // be listed.
      if (status !== "needs_reauth" || !noticed) return [];
      return [
        {
          id: `account:${id}`,
          kind: "account_needs_reauth",
          agentId: core.agents.find(noticed.agentId)?.id ?? "",
          title: `The account “${label}” needs a new sign-in`,
          createdAt: noticed.at,
          ref: {},
        },
      ];
    });

  const waitingActions = () =>
    book.actions
      .all()
      .filter(({ status }) => status === "pending")
      .map(
        ({ id, agentId, conversationId, toolCallId, title, createdAt }): Need => ({
          id: `action:${id}`,
          kind: "confirm_action",
          agentId,
          conversationId,
          title,
          createdAt,
          ref: { actionId: id, toolCallId },
        }),
      );

  return {
    capabilities: ["accounts-v1"],
    routes: {
      ...page.routes,
      "GET /accounts": upToDate(book.snapshot),
      "GET /accounts/actions/:id": upToDate(({ params: [id] }: Call) => held.detail(id)),
      "POST /accounts/commands": upToDate(command),
    },
    ...accountScenarios(core, book),
    needsYou: upToDate(() => [...expiredAccounts(), ...waitingActions()]),
    // The agent's chats stay, and still tell what it has sent.
    forgetAgent: (id) => held.cancel(({ agentId }) => agentId === id),
    // An agent's removal cancels pending actions and keeps the records; a deleted chat takes its
    // actions with it in whatever status they are.
    forgetConversation: (id) => held.forget(({ conversationId }) => conversationId === id),
    close: held.close,
  };
}
