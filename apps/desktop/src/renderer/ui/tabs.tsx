import { Tabs as Radix } from "radix-ui";
import type { ReactNode } from "react";
import { cx } from "./cx.ts";

interface TabsProps<Key extends string> {
  /** The accessible name of the row of tabs. */
  label: string;
  tabs: readonly { readonly key: Key; readonly label: ReactNode }[];
  active: Key;
  onChange: (key: Key) => void;
  /** Controls at the end of the row. */
  actions?: ReactNode;
  /** What the active tab shows. */
  children: ReactNode;
  className?: string;
}

export function Tabs<Key extends string>({
  label,
  tabs,
  active,
  onChange,
  actions,
  children,
  className,
}: TabsProps<Key>) {
  return (
    <Radix.Root
      value={active}
      onValueChange={(key) => onChange(key as Key)}
      className={cx("flex flex-col gap-4", className)}
    >
      <div className="flex shrink-0 items-center justify-between gap-4 border-line border-b">
        <Radix.List aria-label={label} className="-mb-px flex min-w-0 overflow-x-auto">
          {tabs.map((tab) => (
            <Radix.Trigger
              key={tab.key}
              value={tab.key}
              className="flex h-9 shrink-0 items-center gap-1.5 border-transparent border-b-2 px-2.5 font-medium text-ink-muted -outline-offset-2 transition-colors duration-100 hover:text-ink aria-selected:border-accent aria-selected:text-ink"
            >
              {tab.label}
            </Radix.Trigger>
          ))}
        </Radix.List>
        {actions}
      </div>
      <Radix.Content
        value={active}
        tabIndex={-1}
        className="flex min-h-0 flex-1 flex-col gap-4 outline-none"
      >
        {children}
      </Radix.Content>
    </Radix.Root>
  );
}
