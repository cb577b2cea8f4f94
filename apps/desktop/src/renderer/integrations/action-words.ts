import type { ConnectedAccount, HeldAction } from "../../shared/connected-accounts.ts";
import { plural } from "../words/plural.ts";

export type OutcomeTone = "neutral" | "busy" | "success" | "attention";

export type ActionCard =
  | { readonly asking: true; readonly msLeft: number }
  | { readonly asking: false; readonly tone: OutcomeTone; readonly text: string };

const MINUTE = 60_000;

/** Whether a held action still asks, by the HQ's clock, or else what became of it. */
export function actionCard(
  { status, effect, expiresAt }: HeldAction,
  accountLabel: string | undefined,
  serverNow: number,
): ActionCard {
  const final = (tone: OutcomeTone, text: string) => ({ asking: false, tone, text }) as const;
  if (effect !== "send" && effect !== "delete") return final("neutral", ACTION_UPDATE_TEXT);
  const msLeft = Date.parse(expiresAt) - serverNow;
  if (status === "pending" && msLeft > 0) return { asking: true, msLeft };
  const words = OUTCOME_TEXT[effect];
  switch (status) {
    case "pending":
    case "cancelled":
      return final("neutral", words.undone);
    case "confirmed":
    case "dispatching":
      return final("busy", words.doing);
    case "sent":
      return final("success", words.done);
    case "unknown":
      return final(
        "attention",
        `${words.maybe} Check ${accountLabel ?? "the account"} before you try again.`,
      );
    case "denied":
      return final("neutral", "You said no");
    default:
      return final("neutral", ACTION_UPDATE_TEXT);
  }
}

const ACTION_UPDATE_TEXT = "Update the app to answer this request";

const OUTCOME_TEXT = {
  send: { undone: "Not sent", doing: "Sending…", done: "Sent", maybe: "May have been sent." },
  delete: {
    undone: "Not deleted",
    doing: "Deleting…",
    done: "Deleted",
    maybe: "May have been deleted.",
  },
};

export const ANSWER_TEXT = {
  send: { yes: "Send", no: "Don't send" },
  delete: { yes: "Delete", no: "Keep" },
};

export function timeLeft(ms: number, spoken: boolean): string {
  if (ms < MINUTE) return "Less than a minute left";
  const minutes = Math.ceil(ms / MINUTE);
  if (!spoken) return `${minutes}\u00a0min left`;
  return `${plural(minutes, "minute")} left`;
}

/** Names the account unless the title does. */
export function accountLine(account: ConnectedAccount | undefined, title: string): string | null {
  if (!account) return null;
  const names = account.address ? [account.label, account.address] : [account.label];
  return names.every((name) => title.includes(name)) ? null : names.join(" · ");
}
