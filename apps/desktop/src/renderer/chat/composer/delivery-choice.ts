import { mobileError } from "../../chat-state/chat-errors.ts";

/** What the HQ says when the user has to decide how a message reaches a running reply. */
export interface DeliveryChoicePrompt {
  readonly suggested?: Delivery;
  /** It looked at the message and was not sure enough. */
  readonly isClassified: boolean;
}

export type Delivery = "steer" | "followUp";

/** The choice that a refusal asks for; null for any other failure. */
export function readDeliveryChoice(failure: unknown): DeliveryChoicePrompt | null {
  const refusal = mobileError(failure);
  if (refusal?.code !== "delivery_choice_required") return null;
  const { suggested, confidence } = refusal.details ?? {};
  if (suggested === "steer" || suggested === "followUp") return { suggested, isClassified: true };
  return { isClassified: typeof confidence === "number" };
}
