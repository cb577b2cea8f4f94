import { TICK_MS } from "../room/walk.ts";

type Listener = (now: number) => void;

export interface Ticker {
  subscribe(listener: Listener): () => void;
}

/** The one clock of all that moves in the office. */
export const officeTicker = createTicker(document);

/** Runs only while somebody listens and the page can be seen. */
function createTicker(page: Document): Ticker {
  const listeners = new Set<Listener>();
  let interval: ReturnType<typeof setInterval> | undefined;

  function tick(): void {
    const now = Date.now();
    for (const listener of [...listeners]) listener(now);
  }

  function update(): void {
    if (listeners.size > 0 && !page.hidden) {
      interval ??= setInterval(tick, TICK_MS);
    } else {
      clearInterval(interval);
      interval = undefined;
    }
  }

  return {
    subscribe(listener) {
      listeners.add(listener);
      page.addEventListener("visibilitychange", update);
      update();
      return () => {
        listeners.delete(listener);
        if (listeners.size === 0) page.removeEventListener("visibilitychange", update);
        update();
      };
    },
  };
}
