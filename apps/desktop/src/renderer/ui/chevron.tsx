import { ChevronRight } from "lucide-react";
import { cx } from "./cx.ts";

/** Turns down while what its button or its `summary` folds is open. */
export const Chevron = ({ size = "size-3.5" }: { size?: string }) => (
  <ChevronRight
    aria-hidden="true"
    className={cx(
      "in-aria-expanded:rotate-90 in-open:rotate-90 shrink-0 text-ink-faint transition-transform duration-100 [:hover>&]:text-ink",
      size,
    )}
  />
);
