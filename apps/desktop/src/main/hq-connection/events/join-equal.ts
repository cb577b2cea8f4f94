import { setTimeout as delay } from "node:timers/promises";
import { singleFlight } from "../../../shared/single-flight.ts";

export interface HqEvent {
  readonly type: string;
  readonly data: string;
}

const MOMENT_MS = 100;
/** An HQ that sends more has to wait, so that it can't keep the application from all else. */
const MOST_IN_A_MOMENT = 1000;

/** Many of the same in one moment are one. The answer takes an event and resolves when it may have another. */
export function joinEqual(
  onEvent: (event: HqEvent) => Promise<void>,
  signal: AbortSignal,
): (event: HqEvent) => Promise<void> {
  const waiting = new Map<string, HqEvent>();
  let taken = 0;
  const tell = singleFlight(async () => {
    while (waiting.size > 0 && !signal.aborted) {
      taken = 0;
      const events = [...waiting.values()];
      waiting.clear();
      for (const event of events) await onEvent(event).catch(logFailure);
      await delay(MOMENT_MS);
    }
  });
  return async (event) => {
    waiting.set(`${event.type} ${event.data}`, event);
    taken += 1;
    const telling = tell();
    if (taken >= MOST_IN_A_MOMENT) await telling;
  };
}

const logFailure = (error: unknown) => console.error("[sse] an event could not be told:", error);
