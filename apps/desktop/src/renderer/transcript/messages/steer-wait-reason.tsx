import { steerWait, type ToolStep } from "../../chat-state/tool-step.ts";
import { useNow } from "../../lib/use-now.ts";
import { toolStartedAt } from "../tools/step-clock.ts";

/** The agent reads a steer once the step is over that it is in the middle of. */
export function SteerWaitReason({ step }: { step: ToolStep | null }) {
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
