import { X } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "./cx.ts";
import { toneClass } from "./notice.tsx";

const tones = {
  ...toneClass,
  neutral: "bg-pressed text-ink-muted",
  accent: "bg-accent-soft text-accent",
};

/** A state or a kind, in a word or two. */
export function Badge({
  tone = "neutral",
  title,
  children,
}: {
  tone?: keyof typeof tones;
  title?: string | undefined;
  children: ReactNode;
}) {
  return (
    <span
      title={title}
      className={cx(
        "inline-flex h-5 max-w-full shrink-0 items-center gap-1 whitespace-nowrap rounded-full px-2 font-medium text-micro [&_svg]:size-3",
        tones[tone],
      )}
    >
      {children}
    </span>
  );
}

/** One entry of a small set, which can be taken out of it. */
export function Chip({
  icon,
  remove,
  children,
}: {
  icon?: ReactNode;
  remove: { readonly label: string; readonly disabled?: boolean; readonly onClick: () => void };
  children: ReactNode;
}) {
  return (
    <span className="inline-flex h-7 max-w-full items-center gap-1.5 rounded-control bg-raised px-2.5 text-small ring-1 ring-line ring-inset">
      {icon}
      <span className="truncate">{children}</span>
      <button
        type="button"
        aria-label={remove.label}
        disabled={remove.disabled}
        onClick={remove.onClick}
        className="-mr-2 grid size-6 shrink-0 place-items-center rounded-control text-ink-faint -outline-offset-2 hover:text-ink disabled:opacity-45"
      >
        <X className="size-3.5" />
      </button>
    </span>
  );
}
