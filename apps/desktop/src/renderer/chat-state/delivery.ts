import type { PendingInput } from "../../shared/chat-frames.ts";
import type { ConversationMessage } from "../../shared/conversations.ts";
import type { OneWayCommand } from "./chat-store/state.ts";

export interface DeliveryPresentation {
  readonly label: string;
  readonly ariaLabel: string;
  /** The input never reached the agent. */
  readonly alert: boolean;
  /** The HQ chose between steering and queueing. */
  readonly auto: boolean;
}

const NAMES = {
  steer: { user: "Steered", auto: "Auto-steered" },
  /** A steer that failed didn't steer. */
  failedSteer: { user: "Steer", auto: "Auto-steer" },
  follow_up: { user: "Follow Up", auto: "Auto-queued" },
};

/** The badge of a steer or follow-up; an ordinary message has none. */
export function inputDeliveryPresentation(
  kind: NonNullable<ConversationMessage["deliveryKind"]>,
  deliveryStatus: ConversationMessage["deliveryStatus"] = kind === "steer"
    ? "pending"
    : "delivered",
  routedBy?: "auto",
): DeliveryPresentation | null {
  if (kind === "normal") return null;
  const isFailed = deliveryStatus === "not_delivered";
  const name = NAMES[isFailed && kind === "steer" ? "failedSteer" : kind][routedBy ?? "user"];
  // A newer HQ may know further ones.
  const outcome = OUTCOMES[deliveryStatus] ?? OUTCOMES.pending;
  const saysItAll = kind === "steer" && deliveryStatus === "delivered";
  return {
    label: saysItAll ? name : `${name} · ${outcome}`,
    ariaLabel: `${name}, ${outcome.toLowerCase()}`,
    alert: isFailed,
    auto: routedBy === "auto",
  };
}

const OUTCOMES = { pending: "Pending", delivered: "Delivered", not_delivered: "Not delivered" };

/** A steer that still waits for the agent to finish its step. */
export const isPendingSteer = ({ kind, state }: PendingInput): boolean =>
  kind !== "follow_up" && state !== "failed" && state !== "delivered";

/** The user asked to stop the run, and it hasn't ended yet. */
export const hasPendingRunStop = (commands?: Readonly<Record<string, OneWayCommand>>): boolean =>
  Object.values(commands ?? {}).some(({ kind }) => kind === "cancel");
