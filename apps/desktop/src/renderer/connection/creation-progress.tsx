import { Check, Circle } from "lucide-react";
import { cx } from "../ui/cx.ts";
import { Spinner } from "../ui/spinner.tsx";
import type { CreationStage, HqCreate, StageState } from "./use-hq-create.ts";

const STAGES: readonly (readonly [CreationStage, string])[] = [
  ["start", "Start the HQ on this Mac"],
  ["register", "Register your HQ"],
  ["relay", "Connect your HQ to the orvanta relay"],
];

export function CreationStages({
  progress,
  className,
}: Pick<HqCreate, "progress"> & { className?: string }) {
  return (
    <ul className={cx("flex flex-col gap-1.5", className)}>
      {STAGES.map(([stage, label]) => (
        <li
          key={stage}
          className={cx(
            "flex items-center gap-3",
            progress[stage] === "pending" && "text-ink-faint",
          )}
        >
          <StageIcon state={progress[stage]} />
          {label}
        </li>
      ))}
    </ul>
  );
}

function StageIcon({ state }: { state: StageState }) {
  if (state === "done") return <Check role="img" aria-label="Done" className="size-4 text-good" />;
  if (state === "running") {
    return (
      <span role="img" aria-label="Running" className="flex size-4 items-center justify-center">
        <Spinner className="text-accent" />
      </span>
    );
  }
  return <Circle role="img" aria-label="Waiting" className="size-4 text-line-strong" />;
}
