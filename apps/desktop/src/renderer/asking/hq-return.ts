import { useEffect, useEffectEvent } from "react";
import { api } from "../lib/api.ts";
import { isHqAway } from "./ipc-error.ts";

/** The main process tells of the HQ's return after each absence, also one that only a call has met. */
const onHqReturn = (run: () => void): (() => void) =>
  api.gatewayOnStatus((status) => status === "healthy" && run());

/** An HQ that was away needs no click: what failed meanwhile is tried again, or no longer said. */
export function useHqReturn(isAwaited: boolean, run: () => void): void {
  const onReturn = useEffectEvent(run);
  useEffect(() => (isAwaited ? onHqReturn(onReturn) : undefined), [isAwaited]);
}

/** For a store that says why something failed: what failed for the HQ's absence is forgotten after it. */
export function forgetOnReturn(failure: unknown, forget: () => void): void {
  if (!isHqAway(failure)) return;
  const stop = onHqReturn(() => {
    stop();
    forget();
  });
}
