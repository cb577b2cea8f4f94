import { createLatestByName } from "../../shared/latest.ts";
import { ipcErrorMessage } from "./ipc-error.ts";

export interface KeyedReads {
  /** Reads the record unless that is under way already. Never fails: `setError` tells why. */
  load(key: string): Promise<void>;
  /** A read that doesn't join one under way: something may have changed since that began. */
  refresh(key: string): Promise<void>;
  /** After news of what is being read for the first time: the answer may be from before. */
  repeatRunning(isMeant: (key: string) => boolean): void;
  /** Reads as the user asks for it, who has seen the error, whatever it was about. */
  retry(key: string): Promise<void>;
  /** Makes the answers of all reads started so far void: something has changed since. */
  supersede(key: string): void;
  /** The keys whose error is that of a read; the next one that succeeds takes it away. */
  readonly failed: Set<string>;
}

/** The reads of a store that holds one record for each key. */
export function createKeyedReads<Answer>({
  read,
  take,
  setError,
}: {
  read(key: string): Promise<Answer>;
  take(key: string, answer: Answer): void;
  setError(key: string, error: string | null): void;
}): KeyedReads {
  const latestOf = createLatestByName();
  const running = new Map<string, Promise<void>>();
  const failed = new Set<string>();

  function refresh(key: string): Promise<void> {
    const reading = latestOf(key).begin();
    const done = read(key)
      .then(
        (answer) => {
          if (!reading.isNews()) return;
          take(key, answer);
          if (failed.delete(key)) setError(key, null);
        },
        (error) => {
          // The next read, which is under way, may tell more.
          if (!reading.isLast() || !reading.isNews()) return;
          failed.add(key);
          setError(key, ipcErrorMessage(error));
        },
      )
      .finally(() => {
        if (running.get(key) === done) running.delete(key);
      });
    running.set(key, done);
    return done;
  }

  const load = (key: string) => running.get(key) ?? refresh(key);

  return {
    failed,
    load,
    refresh,
    repeatRunning(isMeant) {
      for (const [key, done] of running) {
        if (isMeant(key)) void done.then(() => refresh(key));
      }
    },
    retry(key) {
      setError(key, null);
      return load(key);
    },
    supersede(key) {
      latestOf(key).outdate();
      running.delete(key);
    },
  };
}
