import type { ReactNode } from "react";
import { cx } from "../ui/cx.ts";

export const PHONE_CODE_SIZE = 192;

interface BesideCodeProps {
  readonly code: ReactNode;
  /** Whole paragraphs need a wider column than short steps. */
  readonly wordy?: boolean;
  readonly children: ReactNode;
}

/** A code for the phone's camera, with words beside it, or below it where there is no room. */
export function BesideCode({ code, wordy = false, children }: BesideCodeProps) {
  return (
    <div className="flex flex-wrap justify-center gap-x-6 gap-y-4">
      {code}
      <div
        className={cx(
          "wrap-anywhere flex min-w-0 grow flex-col gap-2",
          wordy ? "basis-56" : "basis-40",
        )}
      >
        {children}
      </div>
    </div>
  );
}

/** What to do with the code, in order. Whatever follows stands level with the code's foot. */
export function ScanSteps({ children }: { children: ReactNode }) {
  return (
    <ol className="flex grow list-decimal flex-col gap-2 pl-5 marker:text-ink-faint">{children}</ol>
  );
}
