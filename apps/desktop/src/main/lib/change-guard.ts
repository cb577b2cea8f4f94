import { type OneByOne, oneByOne } from "../../shared/one-by-one.ts";

/** For values that are stored apart and only make sense together. */
export interface ChangeGuard {
  /** One at a time. It must not `read`: that would wait for itself. */
  readonly change: OneByOne;
  /** Never answers from a half-made change: it waits for its end, or reads once more. */
  read<T>(run: () => Promise<T>): Promise<T>;
}

export function createChangeGuard(): ChangeGuard {
  const inTurn = oneByOne();
  let newest: Promise<unknown> = Promise.resolve();
  return {
    change(run) {
      const result = inTurn(run);
      newest = result.catch(() => undefined);
      return result;
    },
    async read(run) {
      while (true) {
        const before = newest;
        await before;
        const reading = run();
        await reading.catch(() => undefined);
        if (newest === before) return reading;
      }
    },
  };
}
