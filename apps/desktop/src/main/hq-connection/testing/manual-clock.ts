import { expect, vi } from "vitest";
import { patience } from "./patience.ts";

interface Wait {
  readonly milliseconds: number;
  readonly run: () => void;
}

const waits: Wait[] = [];

/** Stands in for the timers: `vi.mock("../lib/timers.ts", () => import("./testing/manual-clock.ts"))`. */
export function quietTimeout(run: () => void, milliseconds: number): () => void {
  const wait = { milliseconds, run };
  waits.push(wait);
  return () => {
    if (waits.includes(wait)) waits.splice(waits.indexOf(wait), 1);
  };
}

export const quietDelay = (milliseconds: number, signal?: AbortSignal): Promise<void> =>
  new Promise((resolve) => {
    if (signal?.aborted) return resolve();
    const cancel = quietTimeout(resolve, milliseconds);
    signal?.addEventListener("abort", () => {
      cancel();
      resolve();
    });
  });

const chores = new Set<() => void>();

export function quietInterval(run: () => void): () => void {
  chores.add(run);
  return () => void chores.delete(run);
}

/** Lets every periodic chore have its turn once. */
export function runChores(): void {
  for (const run of chores) run();
}

export const pendingWaits = (): number[] => waits.map(({ milliseconds }) => milliseconds);

/** Lets the shortest of the pending waits, which must have these lengths, come to its end. */
export async function elapse(...milliseconds: readonly number[]): Promise<void> {
  await vi.waitFor(() => expect(pendingWaits()).toEqual(milliseconds), patience);
  const [wait] = waits.splice(milliseconds.indexOf(Math.min(...milliseconds)), 1);
  wait?.run();
}

export function resetClock(): void {
  waits.length = 0;
  chores.clear();
}
