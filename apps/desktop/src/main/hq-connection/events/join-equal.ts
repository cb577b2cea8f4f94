import { setTimeout as delay } from "node:timers/promises";
import { singleFlight } from "../../../shared/single-flight.ts";

export interface HqEvent {
  readonly type: string;
  readonly data: string;
}

const MOMENT_MS = 100;
const MOST_IN_A_MOMENT = 100;

/**
 * Many of the same in one moment are one. Fails when there are more than anybody could follow: to read
 * everything again a little later costs less.
 */
export function joinEqual(
  onEvent: (event: HqEvent) => Promise<void>,
  signal: AbortSignal,
): (event: HqEvent) => void {
  const waiting = new Map<string, HqEvent>();
  let taken = 0;
  const tell = singleFlight(async () => {
    while (waiting.size > 0 && !signal.aborted) {
      const events = [...waiting.values()];
      waiting.clear();
      taken = 0;
      for (const event of events) await onEvent(event).catch(logFailure);
      await delay(MOMENT_MS);
    }
  });
  return (event) => {
    taken += 1;
    if (taken > MOST_IN_A_MOMENT) throw new Error("The HQ sends too many events.");
    waiting.set(`${event.type} ${event.data}`, event);
    void tell();
  };
}

const logFailure = (error: unknown) => console.error("[sse] an event could not be told:", error);
