import { existsSync, statSync } from "node:fs";
import { join } from "node:path";

const LOOK_MS = 5000;
const GONE_MS = 3 * 60_000;

/** People restore, move and tidy up folders while their HQ runs. Answers what ends the watch. */
export function watchFolder(
  dataDir: string,
  hq: {
    readonly look: () => void;
    /** The folder is gone. The HQ would go on with its keys, and nobody could find or stop it. */
    readonly onGone: () => void;
  },
): () => void {
  let seenAt = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    if (existsSync(dataDir)) {
      seenAt = now;
      try {
        hq.look();
      } catch (error) {
        // Another program may hold a file for a moment.
        console.error("[hq] could not look after its files:", error);
      }
    } else if (now - seenAt >= GONE_MS) {
      hq.onGone();
    }
  }, LOOK_MS).unref();
  return () => clearInterval(timer);
}

const QUIET_MS = 3000;
const LONGEST_MS = 20_000;

/**
 * A backup comes back file by file. Until it is whole nothing may be written or answered, so this
 * holds up the whole process.
 */
export function awaitWholeBackup(dataDir: string): void {
  const end = performance.now() + LONGEST_MS;
  let seen = "";
  let movedAt = performance.now();
  for (let now = movedAt; now < end && now - movedAt < QUIET_MS; now = performance.now()) {
    const files = ["hq.db", "hq.db-wal", "agents.json"].map((name) => {
      const { ino, size, mtimeMs } = statSync(join(dataDir, name), { throwIfNoEntry: false }) ?? {};
      return `${ino} ${size} ${mtimeMs}`;
    });
    if (files.join() !== seen) movedAt = now;
    seen = files.join();
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  }
}
