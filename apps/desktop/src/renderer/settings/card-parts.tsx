/*
 * Layout pieces for long settings cards: a ruled-off section, and a description list whose `Facts`
 * grid lines up the rows that `Fact` supplies.
 */
import type { ReactNode } from "react";

/** One of the matters of a long card, under a line. */
export function CardPart({ label, children }: { label?: string; children: ReactNode }) {
  // The negative side margin and the equal padding cancel out for the content, so only the top
  // border reaches past it on both sides.
  return (
    <section
      aria-label={label}
      className="-mx-4 mt-1 flex flex-col gap-3 border-line border-t px-4 pt-4"
    >
      {children}
    </section>
  );
}

/** Facts in two columns. */
export function Facts({ children }: { children: ReactNode }) {
  return (
    <dl className="grid grid-cols-[max-content_1fr] items-baseline gap-x-6 gap-y-2">{children}</dl>
  );
}

export function Fact({
  term,
  action,
  children,
}: {
  term: string;
  action?: ReactNode;
  children: ReactNode;
}) {
  // A fragment, not a wrapper element, so that `dt` and `dd` are direct children of the grid and
  // fall into its two columns.
  return (
    <>
      <dt className="text-ink-muted">{term}</dt>
      <dd className="flex min-w-0 flex-wrap items-baseline gap-x-3">
        <span data-selectable className="wrap-anywhere min-w-0">
          {children}
        </span>
        {action}
      </dd>
    </>
  );
}
