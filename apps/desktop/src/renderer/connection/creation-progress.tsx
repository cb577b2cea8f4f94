import { Check, Circle } from "lucide-react";
import type { HqApproval } from "../../shared/setup.ts";
import { cx } from "../ui/cx.ts";
import { Spinner } from "../ui/spinner.tsx";
import { HqApprovalCard } from "./approval-card.tsx";
import type { CreationStage, HqCreationState, StageState } from "./hq-creation.ts";

const STAGES: readonly (readonly [CreationStage, string])[] = [
  ["start", "Start the HQ on this Mac"],
  ["register", "Register your HQ"],
  ["relay", "Connect your HQ to the orvanta relay"],
];

export function CreationStages({
  progress,
  className,
}: Pick<HqCreationState, "progress"> & { className?: string }) {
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

export function CreationApproval({ approval }: { approval: HqApproval }) {
  return (
    <HqApprovalCard
      approval={approval}
      title="Approve this HQ on your phone"
      text="Your account has a trusted phone, so a new HQ needs its approval. Setup goes on by itself after you approve."
    />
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
