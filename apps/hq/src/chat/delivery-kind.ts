import type { EnqueueInputFrame } from "@orvanta/desktop/shared/chat-commands.ts";
import type { PendingInput } from "@orvanta/desktop/shared/chat-frames.ts";
import { Failure } from "../failure.ts";

/**
 * Whether an input joins the running reply or waits for its end. A steer belongs to the reply that
 * the user saw running; "auto" leaves the choice to the HQ, which judges by the first word.
 */
export function deliveryKind(
  { behavior, expectedActiveTurnId, text }: EnqueueInputFrame,
  activeTurnId: string | null,
  routes: boolean,
): PendingInput["kind"] {
  const running = activeTurnId !== null && activeTurnId === expectedActiveTurnId;
  if (behavior === "followUp") return "follow_up";
  if (behavior === "steer") {
    if (running) return "steer";
    throw new Failure("revision_conflict", "The response ended before this Steer could be sent.");
  }
  if (!running) return "follow_up";
  if (!routes) throw choiceRequired();
  if (/^\s*maybe\b/i.test(text)) throw choiceRequired({ suggested: "followUp", confidence: 0.55 });
  return /^\s*(then|after|afterwards|next|later|also)\b/i.test(text) ? "follow_up" : "steer";
}

const choiceRequired = (details?: { suggested: "steer" | "followUp"; confidence: number }) =>
  new Failure("delivery_choice_required", "Choose how to deliver this message.", {
    retryable: true,
    details,
  });
