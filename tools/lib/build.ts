import { join } from "node:path";
import { packageScript, root, runScript, step } from "./commands.ts";

/** Builds all that runs: the application, the development HQ and the Chromium layer's parts. */
export async function build(env: Readonly<Record<string, string>> = {}): Promise<void> {
  await Promise.all([
    step("Built the application", () =>
      runScript(packageScript("electron-vite"), ["build", "apps/desktop", "--logLevel", "warn"], {
        env: { ...process.env, ...env },
      }),
    ),
    step("Built the development HQ", () => runScript(join(root, "apps/hq/build.mjs"), [])),
  ]);
}
