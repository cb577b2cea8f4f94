import { createLatestByName } from "../../shared/latest.ts";
import { ipcErrorMessage } from "./ipc-error.ts";

/** The reads of a store that holds one record for each key. */
export function createKeyedReads<Answer>({
  read,
  take,
  setError,
}: {
  read(key: string): Promise<Answer>;
  take(key: string, answer: Answer): void;
  setError(key: string, error: string | null): void;
}) {
  const latestOf = createLatestByName();
  const running = new Map<string, Promise<void>>();
  /** The keys whose error is that of a read; the next one that succeeds takes it away. */
  const failed = new Set<string>();

  /** A read that doesn't join one under way: something may have changed since that began. */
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

  /** Reads the record unless that is under way already. Never fails: `setError` tells why. */
  const load = (key: string) => running.get(key) ?? refresh(key);

  return {
    failed,
    load,
    refresh,
    /** After news of what is being read for the first time: the answer may be from before. */
    repeatRunning(isMeant: (key: string) => boolean) {
      for (const [key, done] of running) {
        if (isMeant(key)) void done.then(() => refresh(key));
      }
    },
    /** Reads as the user asks for it, who has seen the error, whatever it was about. */
    retry(key: string) {
      setError(key, null);
      return load(key);
    },
    /** Makes the answers of all reads started so far void: something has changed since. */
    supersede(key: string) {
      latestOf(key).outdate();
      running.delete(key);
    },
  };
}
