import { useState } from "react";
import { useNow } from "../../lib/use-now.ts";
import { Button } from "../../ui/button.tsx";
import { formatElapsed } from "../../words/durations.ts";

const STEP_ELAPSED_MIN_MS = 3000;
const STEP_STOP_AFTER_MS = 30_000;
/** How long a step may take to stop before the page says that it didn't. */
const STEP_STOP_WAIT_MS = 10_000;

/** How long a step has been running. One that runs long can be stopped. */
export function StepElapsed({
  startedAt,
  onStop,
}: {
  startedAt: number;
  /** Answers whether a stop was sent. */
  onStop?: (() => boolean) | undefined;
}) {
  const now = useNow();
  const [stop, setStop] = useState<{ readonly sentAt: number | null }>();
  const elapsed = now - startedAt;
  if (elapsed < STEP_ELAPSED_MIN_MS) return null;

  const isStopping = typeof stop?.sentAt === "number" && now - stop.sentAt < STEP_STOP_WAIT_MS;
  return (
    <span className="flex items-center gap-2 whitespace-nowrap text-ink-faint text-small tabular-nums">
      {onStop && stop && !isStopping && (
        <output className="whitespace-normal text-warn">
          The step did not stop. Try again, or stop the run.
        </output>
      )}
      {formatElapsed(elapsed)}
      {onStop && elapsed >= STEP_STOP_AFTER_MS && (
        <Button
          size="small"
          className="-my-1"
          disabled={isStopping}
          title="Ends the running tool call, and every call that runs with it. The run goes on."
          onClick={() => setStop({ sentAt: onStop() ? Date.now() : null })}
        >
          {isStopping ? "Stopping…" : "Stop step"}
        </Button>
      )}
    </span>
  );
}
