import { join } from "node:path";
import { packageScript, root, runScript, step } from "./commands.ts";

/** Builds the application and the development HQ. */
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
