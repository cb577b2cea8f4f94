import type { LucideIcon } from "lucide-react";

export function CardIcon({ icon: Icon }: { icon: LucideIcon }) {
  return (
    <span className="grid size-8 shrink-0 place-items-center rounded-control bg-pressed text-ink-muted">
      <Icon aria-hidden="true" className="size-4" />
    </span>
  );
}
