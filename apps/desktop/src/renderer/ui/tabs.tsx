import { Tabs as Radix } from "radix-ui";
import type { ReactNode } from "react";
import { cx } from "./cx.ts";
import { PartBoundary } from "./part-boundary.tsx";

interface TabsProps<Key extends string> {
  /** The accessible name of the row of tabs. */
  label: string;
  tabs: readonly { readonly key: Key; readonly label: ReactNode }[];
  active: Key;
  onChange: (key: Key) => void;
  /** What the active tab shows. */
  children: ReactNode;
  className?: string;
}

export function Tabs<Key extends string>({
  label,
  tabs,
  active,
  onChange,
  children,
  className,
}: TabsProps<Key>) {
  return (
    <Radix.Root
      value={active}
      onValueChange={(key) => onChange(key as Key)}
      className={cx("flex flex-col gap-4", className)}
    >
      <div className="flex shrink-0 border-line border-b">
        <Radix.List aria-label={label} className="-mx-2 @2xl:-mx-2.5 -mb-px flex flex-wrap">
          {tabs.map((tab) => (
            <Radix.Trigger
              key={tab.key}
              value={tab.key}
              onMouseDown={(event) => {
                // The list would note it after the focus has come, and take the next Tab key for a click.
                event.stopPropagation();
                // The tab is about to focus itself, and would get the keyboard's ring.
                if (event.button === 0) event.currentTarget.focus({ focusVisible: false });
              }}
              className="relative flex h-9 shrink-0 items-center gap-1.5 rounded-control @2xl:px-2.5 px-2 font-medium text-ink-muted -outline-offset-2 transition-colors duration-100 after:absolute @2xl:after:inset-x-2.5 after:inset-x-2 after:bottom-0 after:h-0.5 after:rounded-full hover:text-ink aria-selected:text-ink aria-selected:after:bg-accent"
            >
              {tab.label}
            </Radix.Trigger>
          ))}
        </Radix.List>
      </div>
      <Radix.Content
        value={active}
        tabIndex={-1}
        className="flex min-h-0 flex-1 flex-col gap-4 outline-none"
      >
        <PartBoundary shows={active}>{children}</PartBoundary>
      </Radix.Content>
    </Radix.Root>
  );
}
