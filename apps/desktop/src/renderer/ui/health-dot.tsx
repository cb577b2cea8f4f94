import type { Tone } from "./notice.tsx";
import { StatusDot } from "./status-dot.tsx";

/** How the HQ, or a service behind it, is reached. */
export type HealthState = "connected" | "connecting" | "disconnected" | "needs_reauth";

const tones: Record<HealthState, Tone> = {
  connected: "good",
  connecting: "warn",
  disconnected: "bad",
  needs_reauth: "bad",
};

export function HealthDot({
  health,
  name,
  className,
}: {
  health: HealthState;
  /** Where nothing beside the dot says whose health it is. */
  name?: string | null;
  className?: string;
}) {
  const word = health.replace("_", " ");
  return (
    <StatusDot
      tone={tones[health]}
      label={name ? `${name} · ${word}` : word}
      pulsing={health === "connecting"}
      className={className}
    />
  );
}
