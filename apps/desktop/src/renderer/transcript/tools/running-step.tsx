/*
 * Draws a tool call that has no result as one line: with a spinner and its running time while it
 * is live, with a ban mark and the word "interrupted" after that. The start time is kept by call
 * id in the step clock, outside the component, so a line that is mounted again goes on counting
 * from when it was first drawn.
 */
import { Ban } from "lucide-react";
import { useEffect } from "react";
import { summarize } from "../../chat-state/tool-input.ts";
import { Spinner } from "../../ui/spinner.tsx";
import { useTranscriptControls } from "../controls.ts";
import { forgetTool, toolStartedAt } from "./step-clock.ts";
import { StepElapsed } from "./step-elapsed.tsx";
import { ToolLine } from "./tool-line.tsx";

/** A tool call without a result. */
export interface RunningCall {
  readonly toolCallId: string;
  readonly name: string;
  readonly input: unknown;
  /** False once the reply has ended without the call's result. */
  readonly isLive: boolean;
}

export function RunningStep({ call }: { call: RunningCall }) {
  const { toolCallId, name, input, isLive } = call;
  const { onStopStep } = useTranscriptControls();
  // Tied to the end of the call and not to unmounting, which would restart the count of a live
  // call. Once the call isn't live, the render no longer asks for its start, so the entry isn't
  // made anew.
  useEffect(() => {
    if (!isLive) forgetTool(toolCallId);
  }, [isLive, toolCallId]);

  return (
    <div
      data-tool
      className="flex flex-wrap items-baseline justify-end gap-x-2 gap-y-1 px-2 py-1.5 text-ui"
    >
      {/* In a narrow chat the rest goes below it. */}
      <div className="flex min-w-0 grow basis-48 items-baseline gap-2">
        {isLive ? (
          <Spinner className="mt-0.5 self-start text-accent" />
        ) : (
          <Ban className="mt-0.5 size-3.5 shrink-0 self-start text-ink-faint" aria-hidden="true" />
        )}
        <ToolLine name={name} summary={summarize(name, input)} />
      </div>
      {isLive ? (
        <StepElapsed startedAt={toolStartedAt(toolCallId)} onStop={onStopStep} />
      ) : (
        <em className="text-ink-faint text-small">interrupted</em>
      )}
    </div>
  );
}
