import { AsyncLocalStorage } from "node:async_hooks";
import { onTestFinished } from "vitest";

type End = () => unknown;

const owner = new AsyncLocalStorage<End[]>();

/** What `start` starts outlives the test that runs: its caller ends it through `ends`. */
export const startFor = <Started>(ends: End[], start: () => Started): Started =>
  owner.run(ends, start);

/** Ends what is being started with the test that runs, or through the ends of `startFor`. */
export function whenDone(end: End): void {
  const ends = owner.getStore();
  if (ends) ends.push(end);
  else onTestFinished(async () => void (await end()));
}
