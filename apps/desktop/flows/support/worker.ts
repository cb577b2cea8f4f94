import type { Environment } from "vitest/runtime";

type End = () => Promise<void>;

const worker = globalThis as { ends?: End[] };

/** Ends what the files that a worker runs have in common. */
export function endWithWorker(end: End): void {
  worker.ends ??= [];
  worker.ends.push(end);
}

/** The environment of the flows: nothing else hears of the end of their worker. */
export default {
  name: "flows",
  viteEnvironment: "ssr",
  setup: () => ({
    teardown: async () => {
      for (const end of worker.ends ?? []) await end();
    },
  }),
} satisfies Environment;
