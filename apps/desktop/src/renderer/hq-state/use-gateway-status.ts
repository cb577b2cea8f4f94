import { useEffect, useState } from "react";
import type { GatewayStatus } from "../../shared/hq.ts";
import { api } from "../lib/bridge.ts";

/** How the HQ is, and why it takes a hand to bring it back, if it does. */
export function useGatewayStatus(): { status: GatewayStatus; givenUpFor: string | null } {
  const [status, setStatus] = useState<GatewayStatus>("starting");
  const [givenUpFor, setGivenUpFor] = useState<string | null>(null);
  useEffect(() => {
    let wasPushed = false;
    const show = (status: GatewayStatus) => {
      setStatus(status);
      if (status === "healthy") setGivenUpFor(null);
      if (status === "unhealthy")
        api()
          .gatewayGivenUpFor()
          .then(setGivenUpFor, () => {});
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
  return { status, givenUpFor };
}
