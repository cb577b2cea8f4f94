import type {
  AccountCommandResult,
  AccountOperation,
  AccountRefusal,
  ConnectedAccountsSnapshot,
} from "../../shared/connected-accounts.ts";

export type SignInOperation = Extract<AccountOperation, { type: "connect" | "reconnect" }>;

/** Answers with the HQ's refusal, if it gave a reason. */
export type StartSignIn = (operation: SignInOperation) => Promise<string | null>;

export type SignInPhase =
  | { readonly phase: "sending" }
  | { readonly phase: "unsent"; readonly message: string }
  | { readonly phase: "open"; readonly pollUntil: number }
  | { readonly phase: "ended"; readonly end: string };

export interface SignInRequest {
  /** The card that started it, and the only one that shows it. */
  readonly place: string;
  readonly operation: SignInOperation;
  /** Kept across retries, so that the HQ starts one attempt only. */
  readonly requestId: string;
  readonly attemptId: string | null;
  /** Before it: that the account is connected afterwards says nothing of this sign-in, then. */
  readonly wasConnected: boolean;
}

/** The one browser sign-in that the page follows. */
export type FollowedSignIn = SignInRequest & SignInPhase;

const POLL_GRACE_MS = 60_000;

/** The deadline is the attempt's remaining life by the HQ's clock, counted from `now` on ours. */
export function accepted(
  request: SignInRequest,
  { snapshot, signIn: ticket }: AccountCommandResult,
  now: number,
): FollowedSignIn {
  if (!ticket) {
    return { ...request, phase: "ended", end: attemptOf(request, snapshot)?.end ?? "unknown" };
  }
  const life = Date.parse(ticket.expiresAt) - Date.parse(snapshot.serverTime);
  const pollUntil = now + life + POLL_GRACE_MS;
  return { ...request, attemptId: ticket.attemptId, phase: "open", pollUntil };
}

/**
 * An open sign-in ends with its attempt, or when that has vanished or outlived its deadline. One that
 * did not start is of no more interest once its account is connected all the same.
 */
export function settled(
  signIn: FollowedSignIn,
  snapshot: ConnectedAccountsSnapshot | null,
  now: number,
): FollowedSignIn | null {
  if (signIn.phase === "unsent" && !signIn.wasConnected && isConnected(signIn.operation, snapshot))
    return null;
  if (signIn.phase !== "open") return signIn;
  const attempt = snapshot && attemptOf(signIn, snapshot);
  const isOver = attempt?.phase === "ended" || (snapshot && !attempt) || now > signIn.pollUntil;
  return isOver ? { ...signIn, phase: "ended", end: attempt?.end ?? "interrupted" } : signIn;
}

export const isConnected = (
  operation: SignInOperation,
  snapshot: ConnectedAccountsSnapshot | null,
): boolean =>
  snapshot?.accounts.some(
    ({ id, serviceId, label, status }) =>
      status === "connected" &&
      (operation.type === "connect"
        ? serviceId === operation.serviceId && label === operation.label
        : id === operation.accountId),
  ) ?? false;

const attemptOf = ({ attemptId }: SignInRequest, { attempts }: ConnectedAccountsSnapshot) =>
  attempts.find(({ id }) => id === attemptId);

const REFUSAL_TEXT = new Map([
  ["label_taken", "Another account of this service has this label. Choose another label."],
  ["label_invalid", "Use a label of 1 to 40 characters."],
  ["not_allowed", "The account changed before the HQ got this. Look at its status and try again."],
  ["redirect_unsupported", "This HQ cannot connect this service from Desktop."],
]);

export const refusalText = ({ error, message }: AccountRefusal): string =>
  REFUSAL_TEXT.get(error?.details.reason ?? "") ?? message;
