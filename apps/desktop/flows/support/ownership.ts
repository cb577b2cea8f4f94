import { AsyncLocalStorage } from "node:async_hooks";
import { onTestFinished } from "vitest";

type End = () => unknown;

const owner = new AsyncLocalStorage<End[]>();

/** What `start` starts doesn't end with the test that runs, but when somebody calls these ends. */
export const startFor = <Started>(ends: End[], start: () => Started): Started =>
  owner.run(ends, start);

/** Ends what is being started, once whoever it belongs to is done with it. */
export function whenDone(end: End): void {
  const ends = owner.getStore();
  if (ends) ends.push(end);
  else onTestFinished(async () => void (await end()));
}
