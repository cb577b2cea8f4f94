import { singleFlight } from "../../shared/single-flight.ts";
import { inBackground } from "../lib/in-background.ts";
import { quietInterval } from "../lib/timers.ts";

const UPDATE_IDLE_SECONDS = 600;
const UPDATE_IDLE_POLL_MS = 60_000;

export interface Activity {
  readonly idleSeconds: () => number;
  /** Something that the user began is still under way, or would be lost. */
  readonly isBusy: () => boolean;
  readonly turnsRunning: () => Promise<boolean>;
}

/**
 * The application lives in the tray and is hardly ever quit, so an update is installed when neither
 * the user nor an agent is at work. The answer stops the wait.
 */
export function installUpdateWhenIdle(activity: Activity, install: () => void): () => void {
  let isStopped = false;
  const isIdle = () => !activity.isBusy() && activity.idleSeconds() >= UPDATE_IDLE_SECONDS;

  const tick = singleFlight(async () => {
    if (!isIdle() || (await activity.turnsRunning())) return;
    // The HQ's answer took time, in which the user may have come back.
    if (isStopped || !isIdle()) return;
    stop();
    install();
  });
  const stopTimer = quietInterval(
    () => inBackground(tick(), "[km] idle install failed:"),
    UPDATE_IDLE_POLL_MS,
  );
  const stop = () => {
    isStopped = true;
    stopTimer();
  };
  return stop;
}
