import { availableParallelism } from "node:os";
import { join } from "node:path";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/** They take the user's home, keychain or time zone from the environment of their whole process. */
const withOwnEnvironment = [
  "apps/desktop/src/main/hq-lifecycle/**/*.test.ts",
  "packages/chromium-shell/src/**/*.test.ts",
  "apps/desktop/src/renderer/{words/times,agents/work/words}.test.ts",
];

/** A program can't start while another thread, just starting one too, still holds the file as being written. */
const writesPrograms = [
  "apps/desktop/src/main/hq-choice/vps/vps-deployer.test.ts",
  "tools/lib/install-node.test.ts",
  "tools/start/{application,shell}.test.ts",
];

const withOwnProcess = [...withOwnEnvironment, ...writesPrograms];

/** They work with its desktop, processes, keychain, shell and rights, as only Linux has them. */
const forLinux = [
  "packages/chromium-shell/**",
  "tools/start/**",
  "apps/desktop/src/main/{hq-lifecycle,hq-choice/vps}/**",
  "apps/hq/src/process/**",
];

const exclude = ["**/node_modules/**", ...(process.platform === "linux" ? [] : forLinux)];

const env = {
  // Many tests read what their HQ was asked, and need somebody to talk to.
  ORVANTA_HQ_REQUEST_LOG: "yes",
  ORVANTA_HQ_FIRST_AGENT: "Robin",
  // The shell's own may say "production", and no page could be tested.
  NODE_ENV: "test",
};

// Many tests start real processes, which takes its time on a busy machine.
const patience = {
  env,
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000 } },
};

/** Short to write and long to run. */
const LONG = new RegExp(
  [
    String.raw`(-screens|any-hq|failures|going-on|later|own-hq|slow-account|unsent|what-stays)\.flow\.ts$`,
    String.raw`(creation|gateway-supervisor|legacy|lifecycle|routines|vps-deployer)\.test\.ts$`,
  ].join("|"),
);

/** Otherwise the largest files begin, until a computer knows their times. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => LONG.test(moduleId);
    return (await super.sort(files)).toSorted((a, b) => Number(isLong(b)) - Number(isLong(a)));
  }
}

export default defineConfig({
  test: {
    globalSetup: "tools/test/own-environment.ts",
    silent: "passed-only",
    sequence: { sequencer: LongestFirst },
    // Each waits now and then. More of them would only make each other slower.
    maxWorkers: Math.ceil(availableParallelism() * 1.25),
    projects: [
      {
        test: {
          ...patience,
          name: "unit",
          include: ["{apps,packages,tools}/**/src/**/*.test.{ts,tsx}", "tools/**/*.test.ts"],
          exclude: [...exclude, ...withOwnProcess],
          setupFiles: "apps/desktop/src/renderer/testing/patience.ts",
          // A thread costs little more than half of what a process does.
          pool: "threads",
        },
      },
      { test: { ...patience, name: "processes", include: withOwnProcess, exclude } },
      {
        // The real application in its real window, each with a home of its own.
        test: {
          name: "flows",
          env: {
            ...env,
            FLOWS_CHROMIUM: process.env.CHROMIUM_SHELL_CHROMIUM || "chromium",
            CHROMIUM_SHELL_CHROMIUM: join(
              import.meta.dirname,
              "apps/desktop/flows/support/chromium.sh",
            ),
          },
          include: ["apps/desktop/flows/**/*.flow.ts"],
          globalSetup: ["desktop-session", "slow-screen"].map(
            (name) => `apps/desktop/flows/support/${name}.ts`,
          ),
          // The files that a worker runs share an application, which ends with it.
          isolate: false,
          environment: "./apps/desktop/flows/support/worker.ts",
          // A busy computer may be too slow for what a flow counts on. The report tells of further tries.
          retry: 2,
          // Whatever a flow waits for has a limit of its own; this one is for the sum.
          testTimeout: 240_000,
          hookTimeout: 90_000,
          expect: { poll: { timeout: 30_000 } },
        },
      },
    ],
  },
});
