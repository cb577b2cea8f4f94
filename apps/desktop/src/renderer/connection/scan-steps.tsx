import type { ReactNode } from "react";

export const PHONE_CODE_SIZE = 192;

interface ScanStepsProps {
  readonly code: ReactNode;
  /** The items of a numbered list. */
  readonly steps: ReactNode;
  /** Below the steps. */
  readonly children?: ReactNode;
}

/** A code for the phone's camera, beside what to do with it. */
export function ScanSteps({ code, steps, children }: ScanStepsProps) {
  return (
    <div className="flex flex-wrap justify-center gap-x-6 gap-y-4">
      {code}
      <div className="wrap-anywhere flex min-w-0 grow basis-44 flex-col justify-between gap-3">
        <ol className="flex list-decimal flex-col gap-2 pl-5 marker:text-ink-faint">{steps}</ol>
        {children}
      </div>
    </div>
  );
}
