import type { ReactNode } from "react";
import { Notice } from "./notice.tsx";

/** Like a `FailureLine`, for what isn't about one control. */
export function FailureNotice({ children }: { children: ReactNode }) {
  if (!children) return null;
  return (
    <Notice tone="bad" role="alert" className="whitespace-pre-line">
      {children}
    </Notice>
  );
}
