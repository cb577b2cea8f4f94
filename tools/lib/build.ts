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
