import { useEffect, useEffectEvent } from "react";
import { api } from "../lib/bridge.ts";

/** An HQ that was away for a while needs no click: what failed meanwhile is tried again. */
export function useRetryWhenHealthy(hasFailed: boolean, retry: () => void): void {
  const tryAgain = useEffectEvent(retry);
  useEffect(() => {
    if (hasFailed) return api().gatewayOnStatus((status) => status === "healthy" && tryAgain());
  }, [hasFailed]);
}
