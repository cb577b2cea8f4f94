import type { ReactNode } from "react";
import { cx } from "./cx.ts";

export const SECTION_HEADING_CLASS = "font-semibold text-ink text-ui";
export const LABEL_CLASS = "font-medium text-ink-muted text-small";

interface Props {
  readonly as?: "h1" | "h2" | "h3" | "h4" | "h5" | "h6";
  readonly id?: string;
  readonly className?: string;
  readonly children: ReactNode;
}

export function SectionHeading({ as: Heading = "h2", id, className, children }: Props) {
  return (
    <Heading id={id} className={cx(SECTION_HEADING_CLASS, className)}>
      {children}
    </Heading>
  );
}
