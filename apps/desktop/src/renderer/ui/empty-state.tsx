import type { ReactNode } from "react";

/** A place with nothing in it yet: what belongs here, and how to begin. */
export function EmptyState({
  art,
  title,
  children,
  action,
}: {
  art?: ReactNode;
  title: string;
  children?: ReactNode;
  action?: ReactNode;
}) {
  return (
    <div className="m-auto flex max-w-sm flex-col items-center gap-2 p-8 text-center">
      {art && <div className="mb-2 text-ink-faint">{art}</div>}
      <h2 className="font-semibold text-title">{title}</h2>
      {children && <p className="text-body text-ink-muted">{children}</p>}
      {action && <div className="mt-3">{action}</div>}
    </div>
  );
}
