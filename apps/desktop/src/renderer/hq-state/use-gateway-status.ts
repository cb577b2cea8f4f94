import { useEffect, useState } from "react";
import type { GatewayStatus } from "../../shared/hq.ts";
import { api } from "../lib/bridge.ts";

/** Tells how the HQ is, now and at each change, until the answer is called. */
export function followGatewayStatus(tell: (status: GatewayStatus) => void): () => void {
  // What was pushed is newer than the answer.
  let isAnswerAwaited = true;
  const stop = api().gatewayOnStatus((status) => {
    isAnswerAwaited = false;
    tell(status);
  });
  api()
    .gatewayGetStatus()
    .then((status) => isAnswerAwaited && tell(status))
    .catch(() => {});
  return () => {
    isAnswerAwaited = false;
    stop();
  };
}

/** How the HQ is, and why it takes a hand to bring it back, if it does. */
export function useGatewayStatus(): { status: GatewayStatus; givenUpFor: string | null } {
  const [status, setStatus] = useState<GatewayStatus>("starting");
  const [givenUpFor, setGivenUpFor] = useState<string | null>(null);
  useEffect(
    () =>
      followGatewayStatus((status) => {
        setStatus(status);
        if (status === "healthy") setGivenUpFor(null);
        if (status === "unhealthy")
          api()
            .gatewayGivenUpFor()
            .then(setGivenUpFor, () => {});
      }),
    [],
  );
  return { status, givenUpFor };
}
