/*
 * Shows how far the recovery has come as a list of four steps, with a line of status text below.
 * Nothing is stored here: the state of each row is worked out from the position of the current or
 * failed step. The same states choose the colour, the icon and the words for screen readers.
 */
import { Check, X } from "lucide-react";
import type { RecoveryProgress } from "../../../shared/setup.ts";
import { WAITING } from "../../connection/waiting.tsx";
import { cx } from "../../ui/cx.ts";
import { Spinner } from "../../ui/spinner.tsx";

/**
 * The order carries meaning, because the steps before the current one are shown as done and those
 * after it as pending.
 */
const STEPS = [
  { step: "owner", label: "Check that your account owns this HQ" },
  { step: "stop", label: "Stop your HQ" },
  { step: "start", label: "Start your HQ with new security keys" },
  { step: "account", label: "Connect your HQ to your account" },
] as const;

/**
 * The keys also define StepState. The words are read out by screen readers, which get nothing from
 * the icons.
 */
const STATE_TEXT = {
  pending: "(not started)",
  active: "(in progress)",
  done: "(done)",
  failed: "(failed)",
};

type StepState = keyof typeof STATE_TEXT;

interface RecoveryStepsProps {
  readonly progress: RecoveryProgress | undefined;
  readonly failedStep: string | undefined;
}

export function RecoverySteps({ progress, failedStep }: RecoveryStepsProps) {
  // A failed step takes precedence over the reported progress. A step that is absent or not in the
  // list gives -1, which is raised to 0, so the list starts with its first step active.
  const current = Math.max(
    STEPS.findIndex(({ step }) => step === (failedStep ?? progress?.step)),
    0,
  );
  // After a failure nothing is waited for any more, even if the last progress said so.
  const isWaiting = !failedStep && progress?.waiting;
  const stateOf = (index: number): StepState => {
    // With current at 2, rows 0 and 1 are done, row 3 is pending, and row 2 is active or failed.
    if (index !== current) return index < current ? "done" : "pending";
    return failedStep ? "failed" : "active";
  };

  return (
    <>
      <ol className="flex flex-col gap-3 rounded-card border border-line bg-panel p-4 text-body">
        {STEPS.map(({ step, label }, index) => (
          <StepRow key={step} label={label} state={stateOf(index)} />
        ))}
      </ol>
      <p role="status" className={isWaiting ? "text-center text-body" : "sr-only"}>
        {isWaiting ? WAITING : !failedStep && STEPS[current]?.label}
      </p>
    </>
  );
}

/**
 * The icon is hidden from screen readers and the state follows the label as hidden text, so
 * neither colour nor shape alone carries it.
 */
function StepRow({ label, state }: { label: string; state: StepState }) {
  return (
    <li
      aria-current={state === "active" ? "step" : undefined}
      className={cx(
        "flex items-center gap-3",
        state === "pending" && "text-ink-faint",
        state === "failed" && "text-bad",
      )}
    >
      <span aria-hidden="true" className="grid size-4 shrink-0 place-items-center">
        <StepIcon state={state} />
      </span>
      {label}
      <span className="sr-only"> {STATE_TEXT[state]}</span>
    </li>
  );
}

function StepIcon({ state }: { state: StepState }) {
  switch (state) {
    case "done":
      return <Check className="size-4 text-good" />;
    case "active":
      return <Spinner />;
    case "failed":
      return <X className="size-4" />;
    case "pending":
      return <span className="size-1.5 rounded-full bg-line-strong" />;
  }
}
