import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "../../ui/cx.ts";

/** A quiet line of the transcript for what nobody said. */
export function MutedRow({
  icon: Icon,
  tone = "text-ink-muted",
  children,
}: {
  icon: LucideIcon;
  tone?: string;
  children: ReactNode;
}) {
  return (
    <div data-selectable className={cx("flex min-w-0 gap-2 text-small", tone)}>
      <Icon className="mt-0.5 size-3.5 shrink-0" aria-hidden="true" />
      <div className="wrap-anywhere min-w-0 flex-1">{children}</div>
    </div>
  );
}
