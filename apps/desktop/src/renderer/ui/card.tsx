import type { ReactNode } from "react";
import { cx } from "./cx.ts";

/** A raised group of things that belong together. */
export function Card({
  children,
  className,
  labelledBy,
}: {
  children: ReactNode;
  className?: string;
  /** The id of its heading. */
  labelledBy?: string;
}) {
  return (
    <section
      aria-labelledby={labelledBy}
      className={cx("rounded-card bg-panel p-4 ring-1 ring-line ring-inset", className)}
    >
      {children}
    </section>
  );
}
