import { useEffect, useState } from "react";
import type { GatewayStatus } from "../../../shared/hq.ts";
import { api } from "../../lib/bridge.ts";
import type { HealthState } from "../../ui/health-dot.tsx";

const words: Record<GatewayStatus, HealthState> = {
  starting: "connecting",
  healthy: "connected",
  unhealthy: "disconnected",
};

export function useHqHealth(): HealthState {
  const [status, setStatus] = useState<GatewayStatus>("starting");
  useEffect(() => {
    api()
      .gatewayGetStatus()
      .then(setStatus)
      .catch(() => {});
    return api().gatewayOnStatus(setStatus);
  }, []);
  return words[status];
}
