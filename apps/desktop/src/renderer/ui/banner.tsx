import type { ReactNode, Ref } from "react";
import { cx } from "./cx.ts";
import { type Tone, toneClass } from "./notice.tsx";

/** One line across a whole area, for what concerns all of it. */
export function Banner({
  tone = "neutral",
  icon,
  children,
  action,
  ref,
}: {
  tone?: Tone;
  icon?: ReactNode;
  children: ReactNode;
  action?: ReactNode;
  ref?: Ref<HTMLDivElement>;
}) {
  return (
    <div
      ref={ref}
      role="status"
      tabIndex={ref ? -1 : undefined}
      className={cx(
        "-outline-offset-2 flex min-h-9 shrink-0 items-center gap-2.5 border-line border-b px-4 py-1 text-ui [&>svg]:size-4 [&>svg]:shrink-0",
        toneClass[tone],
      )}
    >
      {icon}
      <p className="wrap-anywhere max-h-20 min-w-0 flex-1 overflow-y-auto">{children}</p>
      {action}
    </div>
  );
}
