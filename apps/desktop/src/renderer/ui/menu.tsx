import { DropdownMenu as RadixDropdown } from "radix-ui";
import type { FocusEvent, ReactNode } from "react";
import { cx } from "./cx.ts";

export type MenuEntry =
  | {
      readonly label: string;
      readonly icon?: ReactNode;
      readonly hint?: string | undefined;
      readonly danger?: boolean;
      readonly disabled?: boolean;
      /** Why it can't be chosen now: it stays readable and leaves the menu open. */
      readonly unavailable?: string | null;
      readonly checked?: boolean;
      readonly onSelect: () => void;
    }
  | "separator";

interface MenuProps {
  entries: readonly MenuEntry[];
  /** The menu's accessible name, where its button doesn't give one. */
  label?: string;
  onOpenChange?: (isOpen: boolean) => void;
  /** One element that takes a ref: the button. */
  children: ReactNode;
}

const surface =
  "z-50 min-w-44 max-w-80 animate-appear rounded-control bg-overlay p-1 shadow-popover outline-none";

export function DropdownMenu({
  entries,
  label,
  onOpenChange,
  children,
  align = "end",
}: MenuProps & { align?: "start" | "center" | "end" }) {
  return (
    <RadixDropdown.Root modal={false} {...(onOpenChange && { onOpenChange })}>
      <RadixDropdown.Trigger asChild>{children}</RadixDropdown.Trigger>
      <RadixDropdown.Portal>
        <RadixDropdown.Content
          {...named(label)}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          loop
          onFocus={focusFirstItem}
          className={surface}
        >
          <Entries entries={entries} />
        </RadixDropdown.Content>
      </RadixDropdown.Portal>
    </RadixDropdown.Root>
  );
}

const named = (label: string | undefined) =>
  label ? { "aria-label": label, "aria-labelledby": undefined } : {};

/** A menu that was opened with the mouse is ready for the keyboard too. */
function focusFirstItem({ target, currentTarget }: FocusEvent<HTMLElement>) {
  if (target === currentTarget) {
    currentTarget.querySelector<HTMLElement>("[role=menuitem]")?.focus();
  }
}

function Entries({ entries }: Pick<MenuProps, "entries">) {
  return entries.map((entry, index) =>
    entry === "separator" ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: separators have nothing else to tell them apart
      <RadixDropdown.Separator key={`separator-${index}`} className="mx-2 my-1 h-px bg-line" />
    ) : (
      <RadixDropdown.Item
        key={entry.label}
        disabled={entry.disabled ?? false}
        aria-disabled={entry.disabled || Boolean(entry.unavailable)}
        onSelect={entry.unavailable ? (event) => event.preventDefault() : entry.onSelect}
        className={cx(
          "flex min-h-8 cursor-default select-none items-center gap-2.5 rounded-small px-2 py-1 text-ui outline-none data-[disabled]:opacity-45 data-[highlighted]:bg-hover [&_svg]:size-4 [&_svg]:shrink-0",
          entry.danger ? "text-bad" : "text-ink [&_svg]:text-ink-muted",
          entry.unavailable && "text-ink-faint",
        )}
      >
        {entry.icon}
        <span className="min-w-0 flex-1">
          <span className="block truncate">{entry.label}</span>
          {entry.unavailable && (
            <span className="block text-micro text-warn">{entry.unavailable}</span>
          )}
        </span>
        {entry.checked && <span aria-hidden="true">✓</span>}
        {entry.hint && <span className="text-ink-faint text-small">{entry.hint}</span>}
      </RadixDropdown.Item>
    ),
  );
}
