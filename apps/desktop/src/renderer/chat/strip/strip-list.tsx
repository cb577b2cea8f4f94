import { Check } from "lucide-react";
import { Popover } from "radix-ui";
import type { KeyboardEvent, ReactNode } from "react";
import { leaveTakenFocus } from "../../hands/use-focus-after.ts";
import { cx } from "../../ui/cx.ts";

/** The button of a picker. In a narrow strip it makes way for the chat's new name, or its deletion. */
export const STRIP_TRIGGER_CLASS =
  "flex h-7 items-center gap-1.5 rounded-control px-2 text-ink-muted text-small transition-colors hover:bg-hover hover:text-ink disabled:pointer-events-none disabled:opacity-45 aria-expanded:bg-pressed aria-expanded:text-ink [&_svg]:shrink-0 @max-[36rem]:gap-1 @max-[36rem]:px-1.5 @max-[50rem]:group-has-[input,fieldset]/strip:hidden";

interface StripListProps {
  label: string;
  className: string;
  /** Stays in view below the options. */
  footer?: ReactNode;
  children: ReactNode;
}

/** The options under a picker's button. The keyboard begins at the chosen one. */
export function StripList({ label, className, footer, children }: StripListProps) {
  return (
    <Popover.Portal>
      <Popover.Content
        role="presentation"
        align="start"
        sideOffset={4}
        collisionPadding={8}
        onKeyDown={moveFocus}
        onOpenAutoFocus={focusChosen}
        onCloseAutoFocus={leaveTakenFocus}
        className={cx(
          "z-50 flex max-h-[60vh] animate-appear flex-col rounded-control bg-overlay shadow-popover outline-none",
          className,
        )}
      >
        <div
          role="listbox"
          aria-label={label}
          className="peer min-h-0 scroll-py-8 overflow-y-auto p-1 empty:hidden"
        >
          {children}
        </div>
        {footer}
      </Popover.Content>
    </Popover.Portal>
  );
}

interface StripOptionProps {
  isSelected: boolean;
  isChecked?: boolean;
  /** Why it can't be chosen. */
  unavailable?: string | undefined;
  onChoose: () => void;
  children: ReactNode;
}

export function StripOption({
  isSelected,
  isChecked = isSelected,
  unavailable,
  onChoose,
  children,
}: StripOptionProps) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={isSelected}
      aria-disabled={unavailable !== undefined}
      disabled={unavailable !== undefined}
      onClick={onChoose}
      className="flex min-h-8 w-full items-center gap-2 rounded-small px-2 py-1 text-left outline-none focus-visible:bg-hover enabled:hover:bg-hover disabled:text-ink-faint"
    >
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {unavailable && <span className="text-small"> {unavailable}</span>}
      {isChecked && <Check className="size-4 shrink-0 text-accent" />}
    </button>
  );
}

function focusChosen(event: Event): void {
  if (!(event.currentTarget instanceof HTMLElement)) return;
  const options = event.currentTarget;
  const chosen = options.querySelector<HTMLElement>("[aria-selected=true]:enabled");
  // The chosen option may not be available any more, and the first that is may lie out of sight. Where the
  // mouse has opened the list, at its top, Return must not choose that one unseen.
  const isByKeyboard = document.activeElement?.matches(":focus-visible");
  const start =
    chosen ?? (isByKeyboard ? options.querySelector<HTMLElement>("button:enabled") : options);
  if (!start) return;
  event.preventDefault();
  start.focus();
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>("button:enabled, a")];
  const place = stops.findIndex((stop) => stop.matches(":focus"));
  stops.at((place + step) % stops.length)?.focus();
}
