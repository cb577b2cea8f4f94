import type { PendingInput } from "../../../shared/chat-frames.ts";
import { inputDeliveryPresentation, isPendingSteer } from "../../chat-state/delivery.ts";
import { steerWait, type ToolStep } from "../../chat-state/tool-step.ts";
import { useNow } from "../../lib/use-now.ts";
import { toolStartedAt } from "../tools/step-clock.ts";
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

/** The agent reads a steer once the step is over that it is in the middle of. */
function SteerWaitReason({ step }: { step: ToolStep | null }) {
  const now = useNow(step !== null);
  const wait = steerWait(step, step && now - toolStartedAt(step.id));
  return (
    <p className="text-ink-muted text-small">
      {wait ? (
        <>
          Delivered after the current step ({wait.tool}
          {wait.command && (
            <>
              {" "}
              <span className="font-mono">{wait.command}</span>
            </>
          )}
          {wait.elapsed && `, ${wait.elapsed}`}).
        </>
      ) : (
        "Delivered at the next step."
      )}
    </p>
  );
}
