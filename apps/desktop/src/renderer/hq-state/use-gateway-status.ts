import { useEffect, useState } from "react";
import type { GatewayStatus } from "../../shared/hq.ts";
import { api } from "../lib/bridge.ts";

/** How the HQ is, and whether it takes a hand to bring it back. */
export function useGatewayStatus(): { status: GatewayStatus; hasGivenUp: boolean } {
  const [status, setStatus] = useState<GatewayStatus>("starting");
  const [hasGivenUp, setGivenUp] = useState(false);
  useEffect(() => {
    let wasPushed = false;
    const show = (status: GatewayStatus) => {
      setStatus(status);
      if (status === "healthy") setGivenUp(false);
      if (status === "unhealthy")
        api()
          .gatewayHasGivenUp()
          .then(setGivenUp, () => {});
    };
    api()
      .gatewayGetStatus()
      .then((first) => wasPushed || show(first))
      .catch(() => {});
    return api().gatewayOnStatus((pushed) => {
      wasPushed = true;
      show(pushed);
    });
  }, []);
  return { status, hasGivenUp };
}
