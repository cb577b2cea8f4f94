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
  className,
}: {
  health: HealthState | null;
  className?: string;
}) {
  if (!health) return null;
  return (
    <StatusDot
      tone={tones[health]}
      label={health.replace("_", " ")}
      pulsing={health === "connecting"}
      {...(className ? { className } : {})}
    />
  );
}
