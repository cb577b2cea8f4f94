import { Check, Minus } from "lucide-react";
import { cx } from "../ui/cx.ts";
import { isBefore, type SetupStep, type SkippedSteps } from "./setup-steps.ts";

const STEPS = [
  { step: "account", label: "Account" },
  { step: "hq", label: "HQ" },
  { step: "phone", label: "Phone" },
  { step: "provider", label: "AI provider" },
] as const;

interface StepBarProps {
  readonly step: SetupStep;
  readonly skipped?: SkippedSteps | undefined;
}

export function StepBar({ step: current, skipped }: StepBarProps) {
  return (
    <ol aria-label="Setup progress" className="flex justify-center gap-1">
      {STEPS.map(({ step, label }, index) => {
        const isPassed = isBefore(step, current);
        const isSkipped = isPassed && skipped?.has(step);
        const isCurrent = step === current;
        return (
          <li
            key={step}
            aria-current={isCurrent ? "step" : undefined}
            className={cx(
              "flex items-center gap-2 rounded-full py-1 pr-3 pl-1.5 text-ui transition-colors duration-200",
              isCurrent ? "bg-raised font-medium text-ink" : "text-ink-faint",
            )}
          >
            <span
              className={cx(
                "flex size-5 items-center justify-center rounded-full text-micro tabular-nums [&>svg]:size-3",
                isCurrent && "bg-brand font-semibold text-on-brand",
                isPassed && !isSkipped && "bg-good-soft text-good",
                !isCurrent && (!isPassed || isSkipped) && "ring-1 ring-line-strong ring-inset",
              )}
            >
              {isSkipped ? <Minus /> : isPassed ? <Check /> : index + 1}
            </span>
            {label}
            {isPassed && <span className="sr-only">{isSkipped ? ", skipped" : ", done"}</span>}
          </li>
        );
      })}
    </ol>
  );
}
