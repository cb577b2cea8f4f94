import { useEffect } from "react";
import { create } from "zustand";
import type { GatewayStatus } from "../../shared/hq.ts";
import { api } from "../lib/api.ts";

interface HqStatus {
  /** Null until it has been heard. */
  readonly status: GatewayStatus | null;
  /** Why it takes a hand to bring the HQ back, if it does. */
  readonly givenUpFor: string | null;
}

const UNHEARD: HqStatus = { status: null, givenUpFor: null };

/** How the HQ is, for as long as somebody watches it. */
export const useHqStatus = create(() => UNHEARD);

let watchers = 0;
let stop = () => {};

/** The answer ends it. */
export function watchHqStatus(): () => void {
  watchers += 1;
  if (watchers === 1) stop = followGatewayStatus(take);
  return () => {
    watchers -= 1;
    if (watchers > 0) return;
    stop();
    useHqStatus.setState(UNHEARD);
  };
}

function take(status: GatewayStatus): void {
  useHqStatus.setState(status === "healthy" ? { status, givenUpFor: null } : { status });
  if (status !== "unhealthy") return;
  api.gatewayGivenUpFor().then(
    (givenUpFor) => useHqStatus.setState(({ status }) => ({ status, givenUpFor })),
    () => {},
  );
}

export function useGatewayStatus(): HqStatus & { readonly status: GatewayStatus } {
  useEffect(watchHqStatus, []);
  const { status, givenUpFor } = useHqStatus();
  return { status: status ?? "starting", givenUpFor };
}

/** Tells how the HQ is, now and at each change, until the answer is called. */
export function followGatewayStatus(tell: (status: GatewayStatus) => void): () => void {
  // What was pushed is newer than the answer.
  let isAnswerAwaited = true;
  const stop = api.gatewayOnStatus((status) => {
    isAnswerAwaited = false;
    tell(status);
  });
  api
    .gatewayGetStatus()
    .then((status) => isAnswerAwaited && tell(status))
    .catch(() => {});
  return () => {
    isAnswerAwaited = false;
    stop();
  };
}
