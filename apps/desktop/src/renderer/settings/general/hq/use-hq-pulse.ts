import { useEffect } from "react";
import { useKeptFresh } from "../../../asking/use-kept-fresh.ts";
import { useRead } from "../../../asking/use-read.ts";
import { useGatewayStatus } from "../../../hq-state/use-gateway-status.ts";
import { api } from "../../../lib/api.ts";

export type HqPulse = ReturnType<typeof useHqPulse>;

/** How the HQ is doing, kept fresh while the window can be seen. */
export function useHqPulse() {
  const { status } = useGatewayStatus();
  const { value: context, failure, reload, refresh } = useRead(api.gatewayGetHqVersion);
  useEffect(() => api.gatewayOnStatus(refresh), [refresh]);
  // The relay's state changes without a push.
  useKeptFresh(refresh);
  return { status, context, failure, reload };
}
