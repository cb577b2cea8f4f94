import { defineConfig } from "vitest/config";

/** For `npm run bench` alone: figures depend on the machine, so no test may fail by them. */
export default defineConfig({
  test: {
    include: ["apps/desktop/flows/speed/measure.ts"],
    globalSetup: "apps/desktop/flows/support/desktop-session.ts",
    testTimeout: 300_000,
    expect: { poll: { timeout: 30_000 } },
    disableConsoleIntercept: true,
  },
});
