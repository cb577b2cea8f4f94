import { ChevronRight } from "lucide-react";
import { cx } from "../../ui/cx.ts";

export function Chevron({ open }: { open: boolean }) {
  return (
    <ChevronRight
      aria-hidden="true"
      className={cx(
        "size-3.5 shrink-0 text-ink-faint transition-transform duration-100",
        open && "rotate-90",
      )}
    />
  );
}
