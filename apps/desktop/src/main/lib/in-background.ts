import { inTime } from "../../shared/in-time.ts";

/** The result, or the fallback when the work fails or takes too long; it then goes on unheard. */
export const bounded = <T, Fallback>(
  work: () => Promise<T>,
  fallback: Fallback,
  milliseconds: number,
): Promise<T | Fallback> =>
  inTime(Promise.try(work), milliseconds, new Error("It took too long.")).catch(() => fallback);

/** Fails as soon as the signal fires, with its reason. */
export function aborted(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) =>
    signal.addEventListener("abort", () => reject(signal.reason), { once: true }),
  );
}

/** For work that nobody waits for: a failure is logged behind the given text. */
export function inBackground(work: Promise<unknown>, failure: string): void {
  work.catch((error: unknown) => console.error(failure, error));
}
