import { X } from "lucide-react";
import { Dialog as Radix } from "radix-ui";
import { type ReactNode, useRef } from "react";
import { focusIfLost } from "../hands/use-focus-after.ts";
import { focusOwner } from "../hands/what-goes.ts";
import { cx } from "./cx.ts";
import { IconButton } from "./icon-button.tsx";

interface DialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: ReactNode;
  /** The content shows a heading of its own: the title only names the dialog. */
  titleHidden?: boolean;
  description?: ReactNode;
  children?: ReactNode;
  /** The buttons, the safe one first. */
  actions?: ReactNode;
  /** Which keys work here: it stands at the end and is read out like a description. */
  hint?: ReactNode;
  width?: "narrow" | "wide";
  /** A picture above the title. */
  art?: ReactNode;
  /** A button that closes the dialog, for one that has no others. */
  closeButton?: boolean;
  /** No key pressed in it reaches the page's shortcuts. */
  keepsKeys?: boolean;
  /** Where the focus goes on opening instead of the first control. */
  onOpenAutoFocus?: (event: Event) => void;
}

/** A dialog over the page: it holds the focus and gives it back where it was. */
export function Dialog({
  open,
  onOpenChange,
  title,
  titleHidden = false,
  description,
  children,
  actions,
  hint,
  width = "narrow",
  art,
  closeButton = false,
  keepsKeys = false,
  onOpenAutoFocus,
}: DialogProps) {
  const opener = useOpener(open);
  return (
    <Radix.Root open={open} onOpenChange={onOpenChange}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-40 animate-appear bg-scrim" />
        <Radix.Content
          {...(description || hint ? {} : { "aria-describedby": undefined })}
          onOpenAutoFocus={onOpenAutoFocus}
          onCloseAutoFocus={() => focusIfLost(opener.current)}
          // After signing in elsewhere, the user may click anywhere to get the window back.
          onInteractOutside={(event) => {
            if (document.querySelector("[role=dialog] [data-awaits-browser]"))
              event.preventDefault();
          }}
          onKeyDown={(event) => keepsKeys && event.stopPropagation()}
          // What lies behind has its own use for this key.
          onEscapeKeyDown={(event) => event.stopPropagation()}
          className={cx(
            "fixed inset-0 z-40 m-auto flex h-fit max-h-[calc(100vh-3rem)] w-[calc(100vw-3rem)] animate-rise flex-col gap-4 overflow-y-auto rounded-sheet bg-raised py-6 pr-3.5 pl-6 text-pretty shadow-dialog outline-none [scrollbar-gutter:stable]",
            width === "narrow" ? "max-w-md" : "max-w-2xl",
          )}
        >
          {art}
          <header
            className={cx(
              "wrap-anywhere flex flex-col gap-1.5",
              titleHidden && "absolute top-6 right-3.5",
            )}
          >
            <div className="flex items-center justify-between gap-4">
              <Radix.Title hidden={titleHidden} className="font-semibold text-title">
                {title}
              </Radix.Title>
              {closeButton && (
                <Radix.Close asChild>
                  <IconButton label="Close" tooltip={null} className="-my-1 -mr-2">
                    <X />
                  </IconButton>
                </Radix.Close>
              )}
            </div>
            {description && (
              <Radix.Description className="text-body text-ink-muted">
                {description}
              </Radix.Description>
            )}
          </header>
          {children}
          {hint && (
            <Radix.Description className="text-center text-ink-faint text-small">
              {hint}
            </Radix.Description>
          )}
          {actions && <footer className="flex justify-end gap-2 pt-1">{actions}</footer>}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

/** Noted while drawing: by the time of an effect, a field of the dialog may have taken the focus. */
export function useOpener(open: boolean) {
  const opener = useRef<HTMLElement | null>(null);
  const wasOpen = useRef(false);
  // A question that follows from some work comes while the control that began it is still off.
  const owner = focusOwner();
  if (open && !wasOpen.current && owner instanceof HTMLElement) opener.current = whatStays(owner);
  wasOpen.current = open;
  return opener;
}

/** A menu or a list of options closes when a dialog opens, and leaves its button. */
function whatStays(owner: HTMLElement): HTMLElement {
  const menu = owner.closest("[data-radix-popper-content-wrapper] > *");
  return document.querySelector<HTMLElement>(`[aria-controls="${menu?.id}"]`) ?? owner;
}
