import { globSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { root, runScript, step } from "./commands.ts";

/** Builds the application and the development HQ. */
export async function build(env: Readonly<Record<string, string>> = {}): Promise<void> {
  // Vite takes what follows them for a part of an address.
  if (/[#?]/.test(root)) {
    throw new Error(`orvanta can't be built in a folder with "#" or "?" in its path:\n\n  ${root}`);
  }
  // An open window still loads screens of the last build, and none of those before.
  const last = changedAt("apps/desktop/out/main/index.js");
  for (const file of globSync("apps/desktop/out/**/*.*", { cwd: root })) {
    if (changedAt(file) < last - MINUTE_MS) rmSync(join(root, file));
  }
  await Promise.all([
    step("Built the application", () =>
      runScript(join(root, "apps/desktop/build.ts"), [], { env: { ...process.env, ...env } }),
    ),
    step("Built the development HQ", () => runScript(join(root, "apps/hq/build.mjs"), [])),
  ]);
}

const MINUTE_MS = 60_000;

const changedAt = (file: string) =>
  statSync(join(root, file), { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Whether a source has changed since it was built. */
export function isBuildOutdated(): boolean {
  const builds = ["apps/desktop/out/main/index.js", "apps/hq/dist/index.js"];
  const builtAt = Math.min(...builds.map(changedAt));
  const sources = globSync("{apps/*,packages/channels}/src/**/*.*", {
    cwd: root,
    exclude: ["**/*.test.*", "**/testing/**"],
  });
  return sources.some((file) => changedAt(file) > builtAt);
}
