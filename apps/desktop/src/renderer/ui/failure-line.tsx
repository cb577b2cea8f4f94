import type { ReactNode } from "react";
import { useWhileTrue } from "../lib/once-untrue.ts";

/** Why something didn't work, under its control; nothing while all is well. */
export function FailureLine({ id, children }: { id?: string; children: ReactNode }) {
  const sentence = useWhileTrue(children);
  if (!sentence) return null;
  return (
    <p id={id} role="alert" className="wrap-anywhere whitespace-pre-line text-bad text-small">
      {sentence}
    </p>
  );
}
