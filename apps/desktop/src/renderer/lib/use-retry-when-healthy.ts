import { useEffect } from "react";
import { api } from "./bridge.ts";

/** An HQ that was away for a while needs no click: what failed meanwhile is tried again. */
export function useRetryWhenHealthy(hasFailed: boolean, retry: () => void): void {
  useEffect(() => {
    if (!hasFailed) return;
    return api().gatewayOnStatus((status) => {
      if (status === "healthy") retry();
    });
  }, [hasFailed, retry]);
}
