import { ChevronRight } from "lucide-react";
import { Collapsible } from "radix-ui";
import type { ReactNode } from "react";
import { cardClass } from "./card.tsx";

interface FoldingCardProps {
  title: ReactNode;
  /** What it holds, in one line. */
  summary?: ReactNode;
  /** Controls beside the fold's own button. */
  actions?: ReactNode;
  /** Without these two it keeps its state itself. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  defaultOpen?: boolean;
  children: ReactNode;
}

/** A card that shows one line until it is opened. */
export function FoldingCard({ title, summary, actions, children, ...state }: FoldingCardProps) {
  return (
    <Collapsible.Root {...state} className={cardClass}>
      <div className="flex items-center">
        <Collapsible.Trigger className="group flex min-w-0 flex-1 items-center gap-3 rounded-card px-4 py-3 text-left -outline-offset-2">
          <ChevronRight className="size-4 shrink-0 text-ink-faint transition-transform duration-100 group-hover:text-ink group-aria-expanded:rotate-90" />
          <span className="min-w-0 flex-1">
            <span className="flex @max-md:flex-wrap items-center gap-x-2 font-semibold">
              {title}
            </span>
            {summary && <span className="block truncate text-ink-faint text-small">{summary}</span>}
          </span>
        </Collapsible.Trigger>
        {actions && <div className="flex shrink-0 items-center gap-2 pr-4">{actions}</div>}
      </div>
      <Collapsible.Content>
        <div className="flex flex-col gap-3 border-line border-t p-4">{children}</div>
      </Collapsible.Content>
    </Collapsible.Root>
  );
}
