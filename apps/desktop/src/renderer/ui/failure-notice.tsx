import type { ReactNode } from "react";
import { useWhileTrue } from "../lib/once-untrue.ts";
import { Notice } from "./notice.tsx";

/** Like a `FailureLine`, for what isn't about one control. */
export function FailureNotice({ children }: { children: ReactNode }) {
  const sentence = useWhileTrue(children);
  if (!sentence) return null;
  return (
    <Notice tone="bad" role="alert" className="whitespace-pre-line">
      {sentence}
    </Notice>
  );
}
