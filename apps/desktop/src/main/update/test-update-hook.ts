import { appendFileSync } from "node:fs";
import { join } from "node:path";
import type { BuildChannel } from "../../shared/app.ts";
import type { Installer } from "./ready-update.ts";

const VERSION = /^\d+\.\d+\.\d+(?:-[A-Za-z0-9.-]+)?$/;

/** The version of a download that is only played, to try all that follows one without a feed. */
export function testUpdateHook(env: NodeJS.ProcessEnv, channel: BuildChannel): string | undefined {
  const version = env.ORVANTA_TEST_UPDATE_DOWNLOADED?.trim() ?? "";
  return channel !== "production" && VERSION.test(version) ? version : undefined;
}

export const testInstaller =
  (version: string, userDataDir: string, quit: () => void): Installer =>
  () => {
    const line = `install ${version} ${new Date().toISOString()}\n`;
    appendFileSync(join(userDataDir, "test-update-install.log"), line);
    quit();
  };
