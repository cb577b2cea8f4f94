import type {
  AccountCommandResult,
  AccountRefusal,
  AccountService,
  ConnectedAccount,
  ConnectedAccountsSnapshot,
  HeldAction,
  HeldActionDetail,
  SignInAttempt,
} from "../../../../shared/connected-accounts.ts";
import {
  list,
  number,
  optional,
  orElse,
  record,
  shownText,
  text,
  wholeList,
} from "../../../lib/reader.ts";

type Refusal = NonNullable<AccountRefusal["error"]>;

type Part<Key extends "capabilities"> = ConnectedAccountsSnapshot[Key][number];

export const accountsSnapshot = record<ConnectedAccountsSnapshot>({
  cursor: number,
  serverTime: orElse(text, ""),
  services: list(
    record<AccountService>({
      id: text,
      title: shownText,
      capabilityId: orElse(text, ""),
      redirects: orElse(list(text), []),
    }),
    "id",
  ),
  capabilities: orElse(list(record<Part<"capabilities">>({ id: text, title: text })), []),
  accounts: list(
    record<ConnectedAccount>({
      id: text,
      serviceId: text,
      label: orElse(shownText, ""),
      address: optional(shownText),
      status: text,
      allowed: orElse(list(text), []),
      attemptId: optional(text),
    }),
    "id",
  ),
  attempts: list(
    record<SignInAttempt>({
      id: text,
      accountId: text,
      existingAccountId: optional(text),
      phase: text,
      end: optional(text),
    }),
    "id",
  ),
  actions: list(
    record<HeldAction>({
      id: text,
      accountId: text,
      conversationId: orElse(text, ""),
      toolCallId: orElse(text, ""),
      title: shownText,
      agentName: orElse(shownText, ""),
      effect: text,
      status: text,
      expiresAt: text,
      createdAt: orElse(text, ""),
    }),
    "id",
  ),
});

/** The user says yes to exactly these fields, so none may be left out. */
export const heldAction = record<HeldActionDetail>({
  actionId: text,
  digest: text,
  fields: wholeList(
    record<HeldActionDetail["fields"][number]>({ label: shownText, value: shownText }),
  ),
});

export const accountCommandResult = record<AccountCommandResult>({
  snapshot: accountsSnapshot,
  signIn: optional(
    record<NonNullable<AccountCommandResult["signIn"]>>({
      attemptId: text,
      expiresAt: orElse(text, ""),
      authorizeUrl: text,
    }),
  ),
});

export const accountRefusal = record<Refusal>({
  error: optional(text),
  details: record<Refusal["details"]>({ reason: text, snapshot: optional(accountsSnapshot) }),
});
