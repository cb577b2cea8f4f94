import { cx } from "./cx.ts";

const tones = { accent: "bg-accent", good: "bg-good", warn: "bg-warn", bad: "bg-bad" };

interface BarProps {
  /** Its accessible name. */
  label: string;
  /** From 0 to 1; null while nobody knows how far it is. */
  share: number | null;
  /** What a screen reader says in place of the percentage. */
  valueText?: string;
  tone?: keyof typeof tones;
  className?: string;
}

/** How far some work has come. */
export const Progress = (props: BarProps) => <Bar kind="progressbar" {...props} />;

/** How much of something is used. */
export const Meter = (props: BarProps & { share: number }) => <Bar kind="meter" {...props} />;

function Bar({
  kind,
  label,
  share,
  valueText,
  tone = "accent",
  className,
}: BarProps & { kind: "progressbar" | "meter" }) {
  const percent = share === null ? undefined : Math.round(Math.min(Math.max(share, 0), 1) * 100);
  const said = {
    role: kind,
    "aria-label": label,
    "aria-valuemin": 0,
    "aria-valuemax": 100,
    "aria-valuenow": percent,
    "aria-valuetext": valueText,
  };
  return (
    <div {...said} className={cx("h-1.5 overflow-hidden rounded-full bg-pressed", className)}>
      <div
        style={{ width: `${percent ?? 100}%` }}
        className={cx(
          "h-full rounded-full transition-[width] duration-200",
          tones[tone],
          percent === undefined && "animate-breathe",
        )}
      />
    </div>
  );
}
