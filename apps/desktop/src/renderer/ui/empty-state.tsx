import type { LucideIcon } from "lucide-react";
import { type ReactNode, type Ref, useEffect, useRef } from "react";
import { focusIfLost } from "../hands/use-focus-after.ts";
import { screenTitle } from "../hands/what-goes.ts";
import { cx } from "./cx.ts";

/** The outline of the cards that will stand there. */
const FRAME = "rounded-card border border-line-strong border-dashed";

interface EmptyStateProps {
  icon?: LucideIcon;
  /** A picture in place of the icon. */
  art?: ReactNode;
  title: string;
  /** "p" below the heading of a section. */
  titleAs?: "h2" | "p";
  /** It is one part of a page. Otherwise it stands in the middle of all the room. */
  framed?: boolean;
  children?: ReactNode;
  action?: ReactNode;
}

/** A place with nothing in it yet: what belongs here, and how to begin. */
export function EmptyState({
  icon: Icon,
  art,
  title,
  titleAs: Title = "h2",
  framed = false,
  children,
  action,
}: EmptyStateProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  // Where it is the whole screen, what led to it has gone: the keyboard goes on from here.
  useEffect(() => {
    if (screenTitle() === heading.current) focusIfLost(heading.current);
  }, []);
  return (
    <div
      className={cx(
        "flex flex-col items-center gap-1.5 text-balance p-8 text-center *:max-w-sm",
        framed ? FRAME : "m-auto",
      )}
    >
      {art && <div className="mb-2.5">{art}</div>}
      {Icon && (
        <span className="mb-2.5 grid size-10 place-items-center rounded-card bg-raised text-ink-muted ring-1 ring-line ring-inset">
          <Icon className="size-5" />
        </span>
      )}
      <Title
        ref={heading}
        tabIndex={framed ? undefined : -1}
        className="font-semibold text-title outline-none"
      >
        {title}
      </Title>
      {children && <p className="text-ink-muted">{children}</p>}
      {action && <div className="mt-3">{action}</div>}
    </div>
  );
}

/** In place of a list's rows, where one sentence says it all. It can take the last row's focus. */
export function NothingHere(props: { ref?: Ref<HTMLParagraphElement>; children: ReactNode }) {
  const { ref, children } = props;
  return (
    <p
      ref={ref}
      tabIndex={-1}
      className={cx(
        FRAME,
        "wrap-anywhere text-balance p-8 text-center text-ink-muted outline-none",
      )}
    >
      {children}
    </p>
  );
}
