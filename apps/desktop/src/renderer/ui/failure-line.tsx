import type { ReactNode } from "react";

/** Why something didn't work, under its control; nothing while all is well. */
export function FailureLine({ id, children }: { id?: string; children: ReactNode }) {
  if (!children) return null;
  return (
    <p id={id} role="alert" className="wrap-anywhere whitespace-pre-line text-bad text-small">
      {children}
    </p>
  );
}
