import { type ReactNode, useId, useState } from "react";
import { bringIntoView } from "./bring-into-view.ts";
import { cardClass } from "./card.tsx";
import { Chevron } from "./chevron.tsx";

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
export function FoldingCard(props: FoldingCardProps) {
  const { title, summary, actions, open, onOpenChange, defaultOpen = false, children } = props;
  const [isUnfolded, setUnfolded] = useState(defaultOpen);
  /** A card that was open from the start leaves the page where it is. */
  const [isPressed, setPressed] = useState(false);
  const isOpen = open ?? isUnfolded;
  const id = useId();
  const toggle = () => {
    setPressed(true);
    setUnfolded(!isOpen);
    onOpenChange?.(!isOpen);
  };
  return (
    <section className={cardClass}>
      <div className="flex items-center">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={isOpen ? id : undefined}
          onClick={toggle}
          className="flex min-w-0 flex-1 items-center gap-3 rounded-card px-4 py-3 text-left -outline-offset-2"
        >
          <Chevron size="size-4" />
          <span className="min-w-0 flex-1">
            <span className="flex @max-md:flex-wrap items-center gap-x-2 font-semibold">
              {title}
            </span>
            {summary && <span className="block truncate text-ink-faint text-small">{summary}</span>}
          </span>
        </button>
        {actions && <div className="flex shrink-0 items-center gap-2 pr-4">{actions}</div>}
      </div>
      {isOpen && (
        <div
          ref={isPressed ? bringIntoView : undefined}
          id={id}
          className="flex scroll-mt-20 scroll-mb-8 flex-col gap-3 border-line border-t p-4"
        >
          {children}
        </div>
      )}
    </section>
  );
}
