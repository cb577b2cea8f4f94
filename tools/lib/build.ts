import { globSync, statSync } from "node:fs";
import { join } from "node:path";
import { isCheckoutHeld } from "../start/one-start.ts";
import { packageScript, root, runScript, step } from "./commands.ts";

/** Builds the application and the development HQ. */
export async function build(env: Readonly<Record<string, string>> = {}): Promise<void> {
  // Vite takes what follows them for a part of an address.
  if (/[#?]/.test(root)) {
    throw new Error(`orvanta can't be built in a folder with "#" or "?" in its path:\n\n  ${root}`);
  }
  const keep = (await isCheckoutHeld()) ? { ORVANTA_KEEP_EARLIER_BUILDS: "1" } : {};
  await Promise.all([
    step("Built the application", () =>
      runScript(packageScript("electron-vite"), ["build", "apps/desktop", "--logLevel", "warn"], {
        env: { ...process.env, ...env, ...keep },
      }),
    ),
    step("Built the development HQ", () => runScript(join(root, "apps/hq/build.mjs"), [])),
  ]);
}

/** Whether a source has changed since it was built. */
export function isBuildOutdated(): boolean {
  const changedAt = (file: string) =>
    statSync(join(root, file), { throwIfNoEntry: false })?.mtimeMs;
  const builds = ["apps/desktop/out/main/index.js", "apps/hq/dist/index.js"];
  const builtAt = Math.min(...builds.map((file) => changedAt(file) ?? 0));
  const sources = globSync("{apps/*,packages/channels}/src/**/*.*", {
    cwd: root,
    exclude: ["**/*.test.*", "**/testing/**"],
  });
  return sources.some((file) => (changedAt(file) ?? 0) > builtAt);
}
