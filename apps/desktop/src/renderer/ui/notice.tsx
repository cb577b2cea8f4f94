import { CircleAlert, type LucideIcon, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "./cx.ts";

export type Tone = "neutral" | "good" | "warn" | "bad";

export const toneClass: Readonly<Record<Tone, string>> = {
  neutral: "bg-raised text-ink-muted",
  good: "bg-good-soft text-good",
  warn: "bg-warn-soft text-warn",
  bad: "bg-bad-soft text-bad",
};

/** Colour alone doesn't tell trouble from news. */
const icons: Partial<Record<Tone, LucideIcon>> = { warn: TriangleAlert, bad: CircleAlert };

export interface NoticeProps {
  tone?: Tone;
  role?: "alert" | "status";
  children: ReactNode;
  action?: ReactNode;
  className?: string;
}

/**
 * A sentence next to what it is about, with what can be done about it. A failure has its own: a
 * `FailureNotice` goes with its reason, a `ReadFailure` once what it stands for has been read.
 */
export const Notice = (props: NoticeProps & { tone?: Exclude<Tone, "bad"> }) => (
  <NoticeBox {...props} />
);

/** What all of them look like. */
export function NoticeBox({ tone = "neutral", role, children, action, className }: NoticeProps) {
  const Icon = icons[tone];
  return (
    <div
      role={role}
      className={cx(
        "flex flex-wrap items-center gap-3 rounded-control px-3 py-2 text-ui ring-1 ring-inset",
        toneClass[tone],
        tone === "neutral" ? "ring-line" : "ring-current/25",
        className,
      )}
    >
      {/* Where it would have no room beside the action, that goes below. */}
      <div className="flex min-w-0 grow basis-48 gap-2">
        {Icon && <Icon className="mt-0.5 size-4 shrink-0" />}
        <p className="wrap-anywhere min-w-0 flex-1">{children}</p>
      </div>
      {action}
    </div>
  );
}
