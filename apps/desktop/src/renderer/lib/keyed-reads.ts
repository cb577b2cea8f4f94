export interface KeyedReads {
  /** Runs the read unless one of that key is running already; both callers then wait for the same. */
  join(key: string, read: (isCurrent: () => boolean) => Promise<void>): Promise<void>;
  /** Makes the answers of all reads started so far void: something has changed since. */
  supersede(key: string): void;
}

/** Keeps the page's reads of one kind of record apart by key and by generation. */
export function createKeyedReads(): KeyedReads {
  const generations = new Map<string, number>();
  const running = new Map<string, { readonly generation: number; readonly done: Promise<void> }>();
  const generationOf = (key: string) => generations.get(key) ?? 0;

  return {
    join(key, read) {
      const generation = generationOf(key);
      const current = running.get(key);
      if (current?.generation === generation) return current.done;
      const done = read(() => generationOf(key) === generation).finally(() => {
        if (running.get(key)?.done === done) running.delete(key);
      });
      running.set(key, { generation, done });
      return done;
    },
    supersede(key) {
      generations.set(key, generationOf(key) + 1);
    },
  };
}
