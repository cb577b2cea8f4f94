import type { ReactNode } from "react";
import { cx } from "./cx.ts";

/** A raised group of things that belong together. */
export function Card({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <section className={cx("rounded-card bg-panel p-4 ring-1 ring-line ring-inset", className)}>
      {children}
    </section>
  );
}
