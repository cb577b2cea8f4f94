import type { GatewayStatus } from "../../../shared/hq.ts";
import { useGatewayStatus } from "../../hq-state/use-gateway-status.ts";
import type { HealthState } from "../../ui/health-dot.tsx";

const words: Record<GatewayStatus, HealthState> = {
  starting: "connecting",
  healthy: "connected",
  unhealthy: "disconnected",
};

export const useHqHealth = (): HealthState => words[useGatewayStatus().status];
