import { defineConfig } from "vitest/config";

/** They start the programs of its desktop. */
const forLinux = ["packages/chromium-shell/**", "tools/start/**"];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{apps,packages,tools}/**/src/**/*.test.{ts,tsx}", "tools/**/*.test.ts"],
          exclude: ["**/node_modules/**", ...(process.platform === "linux" ? [] : forLinux)],
          // Many tests start real processes, which takes its time on a busy machine.
          testTimeout: 30_000,
          hookTimeout: 30_000,
        },
      },
      {
        // The real application in its real window: a few at a time, each with a home of its own.
        test: {
          name: "flows",
          include: ["apps/desktop/flows/**/*.flow.ts"],
          globalSetup: "apps/desktop/flows/support/desktop-session.ts",
          testTimeout: 60_000,
          hookTimeout: 90_000,
          expect: { poll: { timeout: 10_000 } },
          maxWorkers: 3,
          // After the unit tests, which use every worker.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
