import { join } from "node:path";
import { defineConfig } from "vitest/config";

/** Kept out of `npm test`: a busy machine measures anything. */
export default defineConfig({
  test: {
    // They count what the application asks of its HQ.
    env: { ORVANTA_HQ_REQUEST_LOG: "yes", ORVANTA_HQ_FIRST_AGENT: "Robin" },
    root: join(import.meta.dirname, "../.."),
    include: ["apps/desktop/flows/**/*.bench.ts"],
    fileParallelism: false,
    globalSetup: ["tools/test/own-environment.ts", "apps/desktop/flows/support/desktop-session.ts"],
    environment: "./apps/desktop/flows/support/worker.ts",
    testTimeout: 300_000,
    hookTimeout: 90_000,
    expect: { poll: { timeout: 30_000 } },
  },
});
