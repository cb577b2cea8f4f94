import type { ConnectorStatus } from "../../shared/integrations.ts";
import type { HealthState } from "../ui/health-dot.tsx";

export function connectorHealthStatus(status: ConnectorStatus): HealthState {
  if (status === "connected" || status === "needs_reauth") return status;
  const isOnItsWay = status === "reconnecting" || status === "awaiting_authorization";
  return isOnItsWay ? "connecting" : "disconnected";
}
