import { isDiskFull } from "../failure.ts";
import type { Trials } from "../trials/trial-file.ts";

export type ScriptTimers = ReturnType<typeof createScriptTimers>;

/** For what comes later by itself, at the script's speed: one timer for each key. */
export function createScriptTimers(trials: Trials) {
  const timers = new Map<string, NodeJS.Timeout>();
  let isClosed = false;

  function after(key: string, milliseconds: number, work: () => void): void {
    if (isClosed) return;
    clearTimeout(timers.get(key));
    const fire = () => {
      timers.delete(key);
      try {
        work();
      } catch (error) {
        if (!isDiskFull(error)) throw error;
        // Nothing else would ever bring it back.
        after(key, milliseconds, work);
      }
    };
    timers.set(key, setTimeout(fire, milliseconds / (trials.current().speed ?? 1)).unref());
  }

  return {
    after,
    isClosed: () => isClosed,
    close(): void {
      isClosed = true;
      for (const timer of timers.values()) clearTimeout(timer);
    },
  };
}
