/*
 * Supplies the heading of a tab, with room for its buttons, and the error shown below it. Neither
 * keeps state: the tab passes in the count, the error and what a retry does.
 */
import type { ReactNode } from "react";
import { FailureNotice } from "../ui/failure-notice.tsx";
import { InSight } from "../ui/in-sight.tsx";
import { ReadFailure } from "../ui/read-state.tsx";
import { SectionHeading } from "../ui/section-heading.tsx";

/** `count` is false while it isn't known. */
export function TabHeading(props: { title: string; count?: number | false; children?: ReactNode }) {
  // A count left out is treated like an unknown one. The test is for false itself, so 0 still
  // reads "Skills (0)".
  const { title, count = false, children } = props;
  return (
    <header className="flex min-h-7 flex-wrap items-center gap-2">
      <SectionHeading className="grow">
        {count === false ? title : `${title} (${count})`}
      </SectionHeading>
      {children}
    </header>
  );
}

/**
 * Renders nothing without an error. `canRetry` decides whether the message comes with a way to
 * call `onRetry`.
 */
export function TabError(props: { error: string | null; canRetry: boolean; onRetry: () => void }) {
  const { error, canRetry, onRetry } = props;
  if (error === null) return null;
  return (
    <InSight>
      {canRetry ? (
        <ReadFailure onRetry={onRetry}>{error}</ReadFailure>
      ) : (
        <FailureNotice>{error}</FailureNotice>
      )}
    </InSight>
  );
}
