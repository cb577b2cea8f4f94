import { cx } from "./cx.ts";
import type { Tone } from "./notice.tsx";

const tones: Record<Tone, string> = {
  neutral: "bg-ink-faint",
  good: "bg-good",
  warn: "bg-warn",
  bad: "bg-bad",
};

/**
 * A state at a glance. Colour alone tells nobody enough, so its title always names it. A label of the
 * same words would have them read out twice.
 */
export function StatusDot({
  tone,
  label,
  pulsing = false,
  className,
}: {
  tone: Tone;
  label: string;
  pulsing?: boolean;
  className?: string;
}) {
  return (
    <span
      role="img"
      title={label}
      className={cx(
        "inline-block size-1.5 shrink-0 rounded-full",
        tones[tone],
        pulsing && "animate-breathe",
        className,
      )}
    />
  );
}
