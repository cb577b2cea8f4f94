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
  const generations = new Map<string, number>();
  const running = new Map<string, { readonly generation: number; readonly done: Promise<void> }>();
  const failed = new Set<string>();
  const generationOf = (key: string) => generations.get(key) ?? 0;

  async function readAndTake(key: string, generation: number): Promise<void> {
    const isCurrent = () => generationOf(key) === generation;
    try {
      const answer = await read(key);
      if (!isCurrent()) return;
      take(key, answer);
      if (failed.delete(key)) setError(key, null);
    } catch (error) {
      if (!isCurrent()) return;
      failed.add(key);
      setError(key, ipcErrorMessage(error));
    }
  }

  function load(key: string): Promise<void> {
    const generation = generationOf(key);
    const current = running.get(key);
    if (current?.generation === generation) return current.done;
    const done = readAndTake(key, generation).finally(() => {
      if (running.get(key)?.done === done) running.delete(key);
    });
    running.set(key, { generation, done });
    return done;
  }

  const supersede = (key: string) => void generations.set(key, generationOf(key) + 1);

  function refresh(key: string): Promise<void> {
    supersede(key);
    return load(key);
  }

  return {
    failed,
    load,
    refresh,
    repeatRunning(isMeant) {
      for (const [key, { done }] of running) {
        if (isMeant(key)) void done.then(() => refresh(key));
      }
    },
    retry(key) {
      setError(key, null);
      return load(key);
    },
    supersede,
  };
}
