/*
 * Turns the state of accounts, services and sign-ins into the words, tones and buttons that the
 * cards show. The functions only compute from their arguments. What connectOffer answers decides
 * both the line in offerLine and whether rowActions keeps "reconnect". STATUSES gives the wording
 * and also defines which statuses this app can handle.
 */
import type {
  AccountService,
  ConnectedAccount,
  ConnectedAccountsSnapshot,
} from "../../shared/connected-accounts.ts";
import type { Tone } from "../ui/notice.tsx";

/** Where an account of a service can be signed in to. */
export type Offer = "here" | "iphone" | "none";

/**
 * With both redirects, a service gives "here" where the browser sign-in can finish on this
 * computer and "iphone" where it can't. With loopback alone, the second case gives "none", as does
 * a null signsInHere, so nothing is offered before the HQ is known.
 */
export function connectOffer({ redirects }: AccountService, signsInHere: boolean | null): Offer {
  if (signsInHere === null) return "none";
  if (signsInHere && redirects.includes("loopback")) return "here";
  return redirects.includes("app-scheme") ? "iphone" : "none";
}

export const REMOTE_LINE =
  "This HQ runs on another computer. To connect an account or sign in again, use orvanta on your iPhone.";

/** Why a card offers no sign-in. Outside a chat the remote line stands once, above all cards. */
export function offerLine(
  service: AccountService,
  signsInHere: boolean | null,
  isInChat: boolean,
): string | null {
  if (isInChat && signsInHere === false) return REMOTE_LINE;
  const offer = connectOffer(service, signsInHere);
  // Silent where the card can sign in, where the remote line covers it, and while signsInHere is
  // still null. Past this point the HQ is local and the service lacks loopback.
  if (offer === "here" || !signsInHere) return null;
  return offer === "iphone"
    ? `Connect ${service.title} accounts with orvanta on your iPhone.`
    : `This HQ cannot connect ${service.title} accounts yet.`;
}

export const accountName = ({ label, address }: ConnectedAccount): string =>
  address ? `${label} (${address})` : label;

interface StatusLook {
  readonly text: string;
  readonly tone: Tone;
  readonly pulsing?: boolean;
}

/**
 * Keyed by plain string, so a status that this app doesn't know can be looked up and missed.
 */
const STATUSES = new Map<string, StatusLook>([
  ["signing_in", { text: "Signing in", tone: "warn", pulsing: true }],
  ["connected", { text: "Connected", tone: "good" }],
  ["unreachable", { text: "Connected, provider not answering", tone: "warn" }],
  ["needs_reauth", { text: "Needs sign-in again", tone: "bad" }],
  ["blocked", { text: "Blocked by the provider or an admin", tone: "bad" }],
  ["signing_in_again", { text: "Signing in again", tone: "warn", pulsing: true }],
  ["removing", { text: "Removing", tone: "neutral", pulsing: true }],
  [
    "removed_revoke_unconfirmed",
    {
      text: "Removed, revoke not confirmed. A message sent just before may still go out.",
      tone: "warn",
    },
  ],
]);

export const accountStatus = ({ status }: ConnectedAccount): StatusLook =>
  STATUSES.get(status) ?? { text: "Update the app to manage this account", tone: "neutral" };

/**
 * The order here is the order of the buttons, as rowActions filters this list. RowAction derives
 * from it, so a new entry also needs its text in ACTION_TEXT.
 */
const ROW_ACTIONS = ["reconnect", "cancel_sign_in", "dismiss", "remove"] as const;
const CHAT_ROW_ACTIONS = ["reconnect", "cancel_sign_in"] as const;

export type RowAction = (typeof ROW_ACTIONS)[number];

export const ACTION_TEXT: Record<RowAction, string> = {
  reconnect: "Sign in again",
  cancel_sign_in: "Cancel sign-in",
  dismiss: "Dismiss",
  remove: "Remove",
};

export function rowActions(
  account: ConnectedAccount,
  offer: Offer,
  isInChat: boolean,
): RowAction[] {
  // An unknown status gets no buttons, even if the HQ allows some.
  if (!STATUSES.has(account.status)) return [];
  const shown: readonly RowAction[] = isInChat ? CHAT_ROW_ACTIONS : ROW_ACTIONS;
  // The HQ's list and the offer must both agree. If "reconnect" and "remove" are allowed and the
  // offer is "iphone", Settings shows only "remove" and a chat shows nothing.
  return shown.filter(
    (action) => account.allowed.includes(action) && (action !== "reconnect" || offer === "here"),
  );
}

export function signInEndText(
  end: string,
  attemptId: string | null,
  snapshot: ConnectedAccountsSnapshot | null,
): string {
  // With no snapshot or no matching attempt, the lookups give undefined and the sentences get
  // shorter, as in "The account is connected."
  const attempt = snapshot?.attempts.find(({ id }) => id === attemptId);
  const accountOf = (wanted?: string) => snapshot?.accounts.find(({ id }) => id === wanted);
  const account = accountOf(attempt?.accountId);
  const as = (name?: string) => (name ? ` as ${name}` : "");
  switch (end) {
    case "connected":
      return `${account?.label ?? "The account"} is connected${as(account?.address)}.`;
    case "cancelled":
      return "Sign-in was cancelled.";
    case "timed_out":
      return "Sign-in took too long and stopped. Try again.";
    case "exchange_failed":
      return "The provider did not finish the sign-in. Try again.";
    case "already_connected":
      // The account that was there before is found by existingAccountId, not by the attempt's own
      // accountId.
      return `This account is already connected${as(accountOf(attempt?.existingAccountId)?.label)}.`;
    case "wrong_identity":
      return `You signed in with a different account.${account?.address ? ` Sign in as ${account.address}.` : ""}`;
    case "account_removed":
      return "The account was removed during sign-in.";
    case "store_failed":
      return "The HQ could not save the sign-in. Try again.";
    case "replaced":
      return "A newer sign-in replaced this one.";
    case "interrupted":
      return "Sign-in was interrupted. Try again.";
    // An end can be any string, so an unlisted one claims neither success nor failure.
    default:
      return "Sign-in ended. Look at the account status.";
  }
}
