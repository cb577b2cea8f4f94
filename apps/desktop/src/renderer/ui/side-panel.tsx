import { X } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { cx } from "./cx.ts";
import { IconButton } from "./icon-button.tsx";

interface SidePanelProps extends Omit<ComponentProps<"aside">, "title"> {
  /** Its accessible name. */
  label: string;
  title?: ReactNode;
  /** Controls before the close button. */
  actions?: ReactNode;
  closeLabel?: string;
  onClose: () => void;
}

/** Stands beside a screen's content. Its place gives it its width. */
export function SidePanel({
  label,
  title = label,
  actions,
  closeLabel = "Close",
  onClose,
  className,
  children,
  ...rest
}: SidePanelProps) {
  return (
    <aside
      aria-label={label}
      className={cx(
        "wrap-anywhere flex min-h-0 min-w-0 animate-appear flex-col border-line border-l bg-panel outline-none narrow-panels:shadow-dialog",
        className,
      )}
      {...rest}
    >
      <header className="flex h-10 shrink-0 items-center gap-2 border-line border-b pr-2 pl-4">
        <h2 className="min-w-0 flex-1 truncate font-semibold">{title}</h2>
        {actions}
        <IconButton label={closeLabel} size="small" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      {children}
    </aside>
  );
}
