import { useEffect, useState } from "react";

/** The time in milliseconds, read anew every second or so while something that runs is shown. */
export function useNow(isRunning = true, everyMs = 1000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isRunning) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), everyMs);
    return () => clearInterval(timer);
  }, [isRunning, everyMs]);
  return now;
}

/** For ages that are on a screen which may stay open overnight. */
export const useNowForAges = (isShown = true): number => useNow(isShown, 30_000);
