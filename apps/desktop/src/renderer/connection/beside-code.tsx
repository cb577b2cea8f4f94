import type { ReactNode } from "react";

export const PHONE_CODE_SIZE = 192;

/** A code for the phone's camera, with words beside it, or below it where there is no room. */
export function BesideCode({ code, children }: { code: ReactNode; children: ReactNode }) {
  return (
    <div className="flex flex-wrap justify-center gap-x-6 gap-y-4">
      {code}
      <div className="wrap-anywhere flex min-w-0 grow basis-40 flex-col gap-2">{children}</div>
    </div>
  );
}

/** What to do with the code, in order. Whatever follows stands level with the code's foot. */
export function ScanSteps({ children }: { children: ReactNode }) {
  return (
    <ol className="flex grow list-decimal flex-col gap-2 pl-5 marker:text-ink-faint">{children}</ol>
  );
}
