import { Dialog as Radix } from "radix-ui";
import type { ReactNode } from "react";
import { cx } from "./cx.ts";

interface DialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: ReactNode;
  description?: ReactNode;
  children?: ReactNode;
  /** The buttons, the safe one first. */
  actions?: ReactNode;
  width?: "narrow" | "wide";
  /** Where the focus goes on opening instead of the first control. */
  onOpenAutoFocus?: (event: Event) => void;
}

/** A dialog over the page: it holds the focus and gives it back where it was. */
export function Dialog({
  open,
  onOpenChange,
  title,
  description,
  children,
  actions,
  width = "narrow",
  onOpenAutoFocus,
}: DialogProps) {
  return (
    <Radix.Root open={open} onOpenChange={onOpenChange}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-40 animate-appear bg-scrim" />
        <Radix.Content
          {...(description ? {} : { "aria-describedby": undefined })}
          {...(onOpenAutoFocus ? { onOpenAutoFocus } : {})}
          className={cx(
            "fixed inset-0 z-40 m-auto flex h-fit max-h-[calc(100vh-3rem)] w-[calc(100vw-3rem)] animate-rise flex-col gap-4 overflow-y-auto rounded-sheet bg-raised p-6 shadow-dialog outline-none",
            width === "narrow" ? "max-w-md" : "max-w-2xl",
          )}
        >
          <header className="flex flex-col gap-1.5">
            <Radix.Title className="font-semibold text-title">{title}</Radix.Title>
            {description && (
              <Radix.Description className="text-body text-ink-muted">
                {description}
              </Radix.Description>
            )}
          </header>
          {children}
          {actions && <footer className="flex justify-end gap-2 pt-1">{actions}</footer>}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
