import {
  list,
  number,
  optional,
  orElse,
  type Read,
  record,
  shownText,
  text,
  wholeList,
  word,
} from "./reader.ts";

/** Accounts at outside services that the HQ signs in to, and the actions it holds for a yes. */

export const ACCOUNTS_CHANGED_EVENT = "accounts:changed";

export type AccountService = Read<typeof service>;
const service = record({
  id: text,
  title: shownText,
  capabilityId: orElse(text, ""),
  redirects: orElse(list(text), []),
});

export type ConnectedAccount = Read<typeof account>;
const account = record({
  id: text,
  serviceId: text,
  label: orElse(shownText, ""),
  address: optional(shownText),
  status: text,
  allowed: orElse(list(text), []),
  attemptId: optional(text),
});

export type SignInAttempt = Read<typeof attempt>;
const attempt = record({
  id: text,
  accountId: text,
  existingAccountId: optional(text),
  phase: text,
  end: optional(text),
});

export type HeldAction = Read<typeof action>;
const action = record({
  id: text,
  accountId: text,
  conversationId: orElse(text, ""),
  toolCallId: orElse(text, ""),
  title: shownText,
  agentName: orElse(shownText, ""),
  effect: word<"send" | "delete">(),
  status: text,
  expiresAt: text,
  createdAt: orElse(text, ""),
});

export type ConnectedAccountsSnapshot = Read<typeof accountsSnapshot>;
export const accountsSnapshot = record({
  cursor: number,
  serverTime: orElse(text, ""),
  services: list(service, "id"),
  capabilities: orElse(list(record({ id: text, title: text })), []),
  accounts: list(account, "id"),
  attempts: list(attempt, "id"),
  actions: list(action, "id"),
});

/** The user says yes to exactly these fields, so none may be left out. */
export type HeldActionDetail = Read<typeof heldAction>;
export const heldAction = record({
  actionId: text,
  digest: text,
  fields: wholeList(record({ label: shownText, value: shownText })),
});

export type AccountOperation =
  | {
      readonly type: "connect";
      readonly serviceId: string;
      readonly label: string;
      readonly redirect: "loopback";
    }
  | { readonly type: "reconnect"; readonly accountId: string; readonly redirect: "loopback" }
  | { readonly type: "cancel_sign_in"; readonly attemptId: string }
  | { readonly type: "dismiss" | "remove"; readonly accountId: string }
  | { readonly type: "confirm_action"; readonly actionId: string; readonly digest: string }
  | { readonly type: "deny_action"; readonly actionId: string };

export interface AccountCommand {
  readonly requestId: string;
  readonly operation: AccountOperation;
}

export const accountRefusal = record({
  error: optional(text),
  details: record({ reason: text, snapshot: optional(accountsSnapshot) }),
});

export interface AccountRefusal {
  readonly ok: false;
  readonly status: number;
  /** The HQ's answer, when it names a reason. */
  readonly error: Read<typeof accountRefusal> | null;
  readonly message: string;
}

export type AccountCommandResult = Read<typeof accountCommandResult>;
export const accountCommandResult = record({
  snapshot: accountsSnapshot,
  signIn: optional(record({ attemptId: text, expiresAt: orElse(text, ""), authorizeUrl: text })),
});

export type AccountCommandAnswer =
  { readonly ok: true; readonly result: AccountCommandResult } | AccountRefusal;

export type HeldActionAnswer =
  { readonly ok: true; readonly detail: HeldActionDetail } | AccountRefusal;
