import { type ReactNode, type Ref, useId } from "react";
import { cx } from "./cx.ts";
import { SectionHeading } from "./section-heading.tsx";

/** The surface of a card, for one that has to be another element. */
export const cardClass = "rounded-card bg-panel ring-1 ring-line ring-inset";

/** A card that is a list, with lines between its rows. */
export const rowsClass = `${cardClass} divide-y divide-line`;

/** A raised group of things that belong together. */
export function Card({
  children,
  className,
  labelledBy,
  ref,
}: {
  children: ReactNode;
  className?: string;
  ref?: Ref<HTMLElement>;
  /** The id of its heading. */
  labelledBy?: string;
}) {
  return (
    <section ref={ref} aria-labelledby={labelledBy} className={cx(cardClass, "p-4", className)}>
      {children}
    </section>
  );
}

/** A card of a page: its heading, what it is for, and what can be done with all of it. */
export function TitledCard({
  title,
  level = 2,
  description,
  actions,
  children,
}: {
  title: ReactNode;
  /** One below the page's heading. */
  level?: 2 | 3 | 4;
  description?: ReactNode;
  actions?: ReactNode;
  children?: ReactNode;
}) {
  const id = useId();
  return (
    <Card labelledBy={id} className="flex flex-col gap-3">
      <header className="flex flex-wrap items-start gap-x-4 gap-y-3">
        <div className="flex min-w-0 grow basis-32 flex-col gap-0.5">
          <SectionHeading as={`h${level}`} id={id}>
            {title}
          </SectionHeading>
          {description && <p className="text-ink-muted">{description}</p>}
        </div>
        {actions && <div className="-my-1 flex shrink-0 items-center gap-2">{actions}</div>}
      </header>
      {children}
    </Card>
  );
}
