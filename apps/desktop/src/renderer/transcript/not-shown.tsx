import type { ReactNode } from "react";

export const NotShown = ({ children }: { children: ReactNode }) => (
  <p className="w-fit rounded-control px-2.5 py-1 text-ink-faint text-small ring-1 ring-line ring-inset">
    {children}
  </p>
);

/** A transcript is drawn from what agents and their tools wrote: a row that fails takes only itself. */
export const failedRow = () => <NotShown>This part of the chat can't be shown.</NotShown>;
