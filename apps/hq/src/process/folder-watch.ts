import { existsSync } from "node:fs";

const LOOK_MS = 5000;
const GONE_MS = 3 * 60_000;

/** People restore, move and tidy up folders while their HQ runs. Answers what ends the watch. */
export function watchFolder(
  dataDir: string,
  hq: {
    readonly look: () => void;
    /** Nobody could find or stop it any more, while it goes on with its keys. */
    readonly onGone: () => void;
  },
): () => void {
  let seenAt = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    if (existsSync(dataDir)) {
      seenAt = now;
      hq.look();
    } else if (now - seenAt >= GONE_MS) {
      hq.onGone();
    }
  }, LOOK_MS).unref();
  return () => clearInterval(timer);
}
