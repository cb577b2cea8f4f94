import { useEffect, useState } from "react";

/**
 * The time in milliseconds, read anew every second or so while something that runs is shown. All clocks
 * beat together: two that count the same step never differ.
 */
export function useNow(isRunning = true, everyMs = 1000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isRunning) return;
    let timer: ReturnType<typeof setTimeout>;
    const beat = () => {
      const now = Date.now();
      setNow(now);
      timer = setTimeout(beat, everyMs - (now % everyMs));
    };
    beat();
    return () => clearTimeout(timer);
  }, [isRunning, everyMs]);
  return now;
}

/**
 * For ages on a screen that may stay open overnight. Within its first minute the `newest` is told in
 * seconds.
 */
export function useNowForAges(newest?: string): number {
  const isYoung = newest !== undefined && Date.now() - Date.parse(newest) < 60_000;
  return useNow(true, isYoung ? 1000 : 30_000);
}
