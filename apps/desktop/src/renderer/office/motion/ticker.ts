import { TICK_MS } from "../room/walk.ts";

/**
 * The clock of the wandering, which nobody can put back. It beats only while somebody listens and the
 * page can be seen.
 */
export const officeTicker = {
  now: (): number => performance.now(),

  subscribe(listener: (now: number) => void): () => void {
    let interval: ReturnType<typeof setInterval> | undefined;
    const followVisibility = () => {
      clearInterval(interval);
      if (!document.hidden) interval = setInterval(() => listener(performance.now()), TICK_MS);
    };
    document.addEventListener("visibilitychange", followVisibility);
    followVisibility();
    return () => {
      document.removeEventListener("visibilitychange", followVisibility);
      clearInterval(interval);
    };
  },
};
