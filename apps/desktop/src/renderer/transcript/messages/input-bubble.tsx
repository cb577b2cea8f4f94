import type { PendingInput } from "../../../shared/chat-frames.ts";
import { inputDeliveryPresentation, isPendingSteer } from "../../chat-state/delivery.ts";
import type { ToolStep } from "../../chat-state/tool-step.ts";
import { SteerWaitReason } from "./steer-wait-reason.tsx";
import { UserBubble } from "./user-bubble.tsx";

/** A steer or follow-up, from the moment it was sent into a running reply. */
export function InputBubble({ input, step }: { input: PendingInput; step: ToolStep | null }) {
  const { kind, state, text, images, routedBy, failureMessage } = input;
  const status =
    state === "failed" ? "not_delivered" : state === "delivered" ? "delivered" : "pending";
  return (
    <UserBubble
      text={text}
      images={images}
      badge={inputDeliveryPresentation(kind, status, routedBy)}
      failure={failureMessage}
    >
      {isPendingSteer(input) && <SteerWaitReason step={step} />}
    </UserBubble>
  );
}
