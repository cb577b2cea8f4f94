import { DropdownMenu as RadixDropdown } from "radix-ui";
import type { FocusEvent, ReactNode } from "react";
import { leaveTakenFocus } from "../hands/use-focus-after.ts";
import { cx } from "./cx.ts";

export interface MenuEntry {
  readonly label: string;
  readonly icon?: ReactNode;
  readonly hint?: string | undefined;
  readonly danger?: boolean;
  readonly disabled?: boolean;
  /** Why it can't be chosen now: it stays readable and leaves the menu open. */
  readonly unavailable?: string | null;
  readonly onSelect: () => void;
}

interface MenuProps {
  entries: readonly MenuEntry[];
  /** The menu's accessible name, where its button doesn't give one. */
  label?: string;
  align?: "start" | "end";
  onOpenChange?: (isOpen: boolean) => void;
  /** One element that takes a ref: the button. */
  children: ReactNode;
}

export function DropdownMenu({ entries, label, align = "end", onOpenChange, children }: MenuProps) {
  return (
    <RadixDropdown.Root modal={false} onOpenChange={onOpenChange}>
      <RadixDropdown.Trigger asChild>{children}</RadixDropdown.Trigger>
      <RadixDropdown.Portal>
        <RadixDropdown.Content
          {...(label && { "aria-label": label, "aria-labelledby": undefined })}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          loop
          onFocus={focusFirstItem}
          onCloseAutoFocus={leaveTakenFocus}
          className="z-50 min-w-44 max-w-80 animate-appear rounded-control bg-overlay p-1 shadow-popover outline-none"
        >
          {entries.map((entry) => (
            <Item key={entry.label} entry={entry} />
          ))}
        </RadixDropdown.Content>
      </RadixDropdown.Portal>
    </RadixDropdown.Root>
  );
}

/** A menu that was opened with the mouse is ready for the keyboard too. */
function focusFirstItem({ target, currentTarget }: FocusEvent<HTMLElement>) {
  if (target === currentTarget) {
    currentTarget.querySelector<HTMLElement>("[role=menuitem]")?.focus();
  }
}

function Item({ entry }: { entry: MenuEntry }) {
  const { label, icon, hint, danger, disabled = false, unavailable, onSelect } = entry;
  return (
    <RadixDropdown.Item
      disabled={disabled}
      aria-disabled={disabled || Boolean(unavailable)}
      onSelect={unavailable ? (event) => event.preventDefault() : onSelect}
      className={cx(
        "flex min-h-8 cursor-default select-none items-center gap-2.5 rounded-small px-2 py-1 text-ui outline-none data-[disabled]:opacity-45 data-[highlighted]:bg-hover [&_svg]:size-4 [&_svg]:shrink-0",
        danger ? "text-bad" : "text-ink [&_svg]:text-ink-muted",
        unavailable && "text-ink-faint",
      )}
    >
      {icon}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{label}</span>
        {unavailable && <span className="block text-micro text-warn">{unavailable}</span>}
      </span>
      {hint && <span className="text-ink-faint text-small">{hint}</span>}
    </RadixDropdown.Item>
  );
}
