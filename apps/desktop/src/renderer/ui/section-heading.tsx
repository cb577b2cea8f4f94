import type { ReactNode } from "react";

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
    <Heading
      id={id}
      className={className ? `${SECTION_HEADING_CLASS} ${className}` : SECTION_HEADING_CLASS}
    >
      {children}
    </Heading>
  );
}
