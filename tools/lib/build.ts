import { packaged, run, step } from "./commands.ts";

/** Builds all that runs: the application, the development HQ and the Chromium layer's parts. */
export async function build(env: Readonly<Record<string, string>> = {}): Promise<void> {
  await Promise.all([
    step("Built the application", () =>
      run(packaged("electron-vite"), ["build", "apps/desktop", "--logLevel", "warn"], {
        env: { ...process.env, ...env },
      }),
    ),
    step("Built the development HQ", () =>
      run("npm", ["run", "build", "--workspace", "apps/hq", "--silent"]),
    ),
  ]);
}
