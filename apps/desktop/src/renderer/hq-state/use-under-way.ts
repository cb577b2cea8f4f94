import { createHqStore, holdHq } from "../lib/hq-store.ts";

const useRunning = createHqStore<Readonly<Record<string, boolean>>>(() => ({}));

/**
 * Whether a change of what `name` stands for is on its way, and how one begins. When the user
 * leaves the screen and comes back, it is still running. The work tells by itself how it failed.
 */
export function useUnderWay(
  name: string,
): readonly [isRunning: boolean, run: (work: () => Promise<void>) => Promise<void>] {
  const isRunning = useRunning((running) => running[name] === true);
  const run = async (work: () => Promise<void>) => {
    const isSameHq = holdHq();
    useRunning.setState({ [name]: true });
    await work();
    if (isSameHq()) useRunning.setState({ [name]: false });
  };
  return [isRunning, run];
}
