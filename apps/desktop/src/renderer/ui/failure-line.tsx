import type { ReactNode } from "react";
import { cx } from "./cx.ts";

interface FailureLineProps {
  id?: string;
  children: ReactNode;
  /** At the line's end. */
  action?: ReactNode;
  className?: string;
}

/** Why something didn't work, under its control; nothing while all is well. */
export function FailureLine({ id, children, action, className }: FailureLineProps) {
  if (!children) return null;
  return (
    <div className={cx("flex items-start gap-2 text-bad text-small", className)}>
      <p id={id} role="alert" className="wrap-anywhere min-w-0 flex-1">
        {children}
      </p>
      {action}
    </div>
  );
}
