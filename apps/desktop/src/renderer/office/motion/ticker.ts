import { TICK_MS } from "../room/walk.ts";

/** Tells the time at every tick while the page can be seen, until the answer is called. */
export function startTicker(onTick: (now: number) => void): () => void {
  let interval: ReturnType<typeof setInterval> | undefined;

  function followVisibility(): void {
    clearInterval(interval);
    if (!document.hidden) interval = setInterval(() => onTick(Date.now()), TICK_MS);
  }

  document.addEventListener("visibilitychange", followVisibility);
  followVisibility();
  return () => {
    document.removeEventListener("visibilitychange", followVisibility);
    clearInterval(interval);
  };
}
