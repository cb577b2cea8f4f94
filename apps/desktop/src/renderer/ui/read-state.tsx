import type { ReactNode } from "react";
import { Button } from "./button.tsx";
import { Notice } from "./notice.tsx";
import { Spinner } from "./spinner.tsx";

/** Stands where something hasn't been read yet. A short wait goes by unseen. */
export function Reading({ children }: { children: ReactNode }) {
  return (
    <p role="status" className="flex animate-appear-late items-center gap-2 text-ink-muted">
      <Spinner />
      {children}
    </p>
  );
}

/** Stands where something could not be read, which is not the same as nothing being there. */
export function ReadFailure({
  children,
  retryLabel = "Try again",
  onRetry,
}: {
  children: ReactNode;
  retryLabel?: string;
  onRetry: () => void;
}) {
  const retry = (
    <Button size="small" onClick={() => onRetry()}>
      {retryLabel}
    </Button>
  );
  return (
    <Notice tone="bad" role="alert" action={retry}>
      {children}
    </Notice>
  );
}
