import { Fragment } from "react";
import { Dialog } from "../../ui/dialog.tsx";
import { Kbd } from "../../ui/kbd.tsx";
import { GROUPS } from "./shortcut-groups.ts";

export function ShortcutsSheet({ open, onClose }: { open: boolean; onClose: () => void }) {
  return (
    <Dialog open={open} onOpenChange={onClose} title="Keyboard shortcuts" closeButton>
      <section
        aria-label="Shortcuts"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabIndex={0}
        className="-mr-3.5 -ml-2 flex min-h-0 flex-col gap-5 overflow-y-auto rounded-control pr-1 pl-2 [scrollbar-gutter:stable]"
      >
        {GROUPS.map(({ name, rows }) => (
          <section key={name} aria-label={name}>
            <h3 className="mb-1 font-medium text-ink-faint text-small">{name}</h3>
            <dl>
              {rows.map(({ label, keys }) => (
                <div
                  key={label}
                  className="flex min-h-9 items-center justify-between gap-4 border-line border-b py-1.5 last:border-0"
                >
                  <dt>{label}</dt>
                  <dd className="flex shrink-0 items-center gap-1.5 text-ink-faint text-small">
                    {keys.map((key, index) => (
                      <Fragment key={key}>
                        {index > 0 && "or"}
                        <Kbd>{key}</Kbd>
                      </Fragment>
                    ))}
                  </dd>
                </div>
              ))}
            </dl>
          </section>
        ))}
      </section>
    </Dialog>
  );
}
