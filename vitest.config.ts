import { defineConfig } from "vitest/config";

const PAGE = "apps/desktop/src/renderer/**/*.test.{ts,tsx}";

/** They start the programs of its desktop. */
const forLinux = ["packages/chromium-shell/**", "tools/start/**"];

// Many tests start real processes, which takes its time on a busy machine.
const patience = { testTimeout: 30_000, hookTimeout: 30_000 };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...patience,
          name: "unit",
          include: ["{apps,packages,tools}/**/src/**/*.test.ts", "tools/**/*.test.ts"],
          exclude: ["**/node_modules/**", PAGE, ...(process.platform === "linux" ? [] : forLinux)],
        },
      },
      {
        // They need no process of their own, and a thread costs half as much.
        test: { ...patience, name: "page", include: [PAGE], pool: "threads" },
      },
      {
        // The real application in its real window, each with a home of its own.
        test: {
          name: "flows",
          include: ["apps/desktop/flows/**/*.flow.ts"],
          globalSetup: "apps/desktop/flows/support/desktop-session.ts",
          // Whatever a flow waits for has its own limit; this one is for the sum.
          testTimeout: 240_000,
          hookTimeout: 90_000,
          expect: { poll: { timeout: 10_000 } },
          // A window keeps more than one core busy.
          maxWorkers: "65%",
          // After the unit tests, which use every worker.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
