import type { PendingInput } from "../../shared/chat-frames.ts";
import type { ConversationMessage } from "../../shared/conversations.ts";
import type { LegacyCommand } from "./chat-store/state.ts";

export interface DeliveryPresentation {
  readonly label: string;
  readonly ariaLabel: string;
  /** The input never reached the agent. */
  readonly alert: boolean;
  /** The HQ chose between steering and queueing. */
  readonly auto?: true;
}

const NAMES = {
  steer: { user: "Steered", auto: "Auto-steered" },
  follow_up: { user: "Follow Up", auto: "Auto-queued" },
};
/** A steer that failed didn't steer. */
const FAILED_NAMES = { ...NAMES, steer: { user: "Steer", auto: "Auto-steer" } };

/** The badge of a steer or follow-up; an ordinary message has none. */
export function inputDeliveryPresentation(
  kind: NonNullable<ConversationMessage["deliveryKind"]>,
  deliveryStatus?: ConversationMessage["deliveryStatus"],
  routedBy?: "auto",
): DeliveryPresentation | null {
  if (kind === "normal") return null;
  const auto = routedBy === "auto" && ({ auto: true } as const);
  const name = NAMES[kind][routedBy ?? "user"];
  switch (deliveryStatus ?? (kind === "follow_up" ? "delivered" : "pending")) {
    case "not_delivered": {
      const failed = FAILED_NAMES[kind][routedBy ?? "user"];
      return {
        label: `${failed} · Not delivered`,
        ariaLabel: `${failed}, not delivered`,
        alert: true,
        ...auto,
      };
    }
    case "delivered": {
      const label = kind === "steer" ? name : `${name} · Delivered`;
      return { label, ariaLabel: `${name}, delivered`, alert: false, ...auto };
    }
    default:
      return { label: `${name} · Pending`, ariaLabel: `${name}, pending`, alert: false, ...auto };
  }
}

/** A steer that still waits for the agent to finish its step. */
export const isPendingSteer = ({ kind, state }: PendingInput): boolean =>
  kind !== "follow_up" && state !== "failed" && state !== "delivered";

/** The user asked to stop the run, and it hasn't ended yet. */
export const hasPendingRunStop = (commands?: Readonly<Record<string, LegacyCommand>>): boolean =>
  Object.values(commands ?? {}).some(({ kind }) => kind === "cancel");
