/** Accounts at outside services that the HQ signs in to, and the actions it holds for a yes. */

export const ACCOUNTS_CHANGED_EVENT = "accounts:changed";

export interface AccountService {
  readonly id: string;
  readonly title: string;
  readonly capabilityId: string;
  readonly redirects: readonly string[];
}

export interface ConnectedAccount {
  readonly id: string;
  readonly serviceId: string;
  readonly label: string;
  readonly address?: string;
  readonly status: string;
  readonly allowed: readonly string[];
  readonly attemptId?: string;
}

export interface SignInAttempt {
  readonly id: string;
  readonly accountId: string;
  readonly existingAccountId?: string;
  readonly phase: string;
  readonly end?: string;
}

export interface HeldAction {
  readonly id: string;
  readonly accountId: string;
  readonly conversationId: string;
  readonly toolCallId: string;
  readonly title: string;
  readonly agentName: string;
  readonly effect: "send" | "delete";
  readonly status: string;
  readonly expiresAt: string;
  readonly createdAt: string;
}

export interface ConnectedAccountsSnapshot {
  readonly cursor: number;
  readonly serverTime: string;
  readonly services: readonly AccountService[];
  readonly capabilities: readonly { readonly id: string; readonly title: string }[];
  readonly accounts: readonly ConnectedAccount[];
  readonly attempts: readonly SignInAttempt[];
  readonly actions: readonly HeldAction[];
}

export interface HeldActionDetail {
  readonly actionId: string;
  readonly digest: string;
  readonly fields: readonly { readonly label: string; readonly value: string }[];
}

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

export interface AccountRefusal {
  readonly ok: false;
  readonly status: number;
  /** The HQ's answer, when it names a reason. */
  readonly error: {
    readonly error?: string;
    readonly details: { readonly reason: string; readonly snapshot?: ConnectedAccountsSnapshot };
  } | null;
  readonly message: string;
}

export interface AccountCommandResult {
  readonly snapshot: ConnectedAccountsSnapshot;
  readonly signIn?: {
    readonly attemptId: string;
    readonly expiresAt: string;
    readonly authorizeUrl: string;
  };
}

export type AccountCommandAnswer =
  { readonly ok: true; readonly result: AccountCommandResult } | AccountRefusal;

export type HeldActionAnswer =
  { readonly ok: true; readonly detail: HeldActionDetail } | AccountRefusal;
