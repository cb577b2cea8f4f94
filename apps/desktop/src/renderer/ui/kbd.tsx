import type { ReactNode } from "react";

export function Kbd({ children }: { children: ReactNode }) {
  return (
    <kbd className="inline-flex h-5 min-w-5 items-center justify-center rounded-small bg-overlay px-1.5 font-sans text-ink-muted text-micro ring-1 ring-line-strong ring-inset">
      {children}
    </kbd>
  );
}
