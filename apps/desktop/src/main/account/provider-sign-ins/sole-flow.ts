import { oneByOne } from "../../../shared/one-by-one.ts";

/** At most one sign-in of a provider runs at a time. One that is cancelled fails with `message`. */
export function createSoleFlow(message: string) {
  const inTurn = oneByOne();
  let latest = new AbortController();
  const cancel = () => latest.abort(new Error(message));
  return {
    /** Runs after the flow before it, which it cancels, has ended. */
    run<T>(flow: (cancelled: AbortSignal) => Promise<T>): Promise<T> {
      cancel();
      latest = new AbortController();
      const { signal } = latest;
      return inTurn(() => flow(signal));
    },
    cancel,
  };
}
