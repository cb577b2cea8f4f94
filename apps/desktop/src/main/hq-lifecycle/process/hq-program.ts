import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, parseJson } from "../../../shared/records.ts";

/** The folder under which the HQ's program lies. */
export function resolveProjectRoot(app: {
  readonly isPackaged: boolean;
  readonly resourcesPath: string;
  /** The folder of the main script. */
  readonly scriptDir: string;
}): string {
  if (app.isPackaged) return app.resourcesPath;
  return process.env.ZELK_PROJECT_ROOT || join(app.scriptDir, "..", "..", "..", "..");
}

export const hqEntryScript = (projectRoot: string): string =>
  join(projectRoot, "apps", "hq", "dist", "index.js");

/** The version of the HQ that ships with the application. */
export async function readBundledHqVersion(projectRoot: string): Promise<string | null> {
  const path = join(projectRoot, "apps", "hq", "package.json");
  const manifest = parseJson(await readFile(path, "utf8").catch(() => ""));
  const version = isRecord(manifest) ? manifest.version : null;
  return typeof version === "string" && version.trim() ? version : null;
}

/** Names the program as an HQ that runs on it does; null where it can't be read. */
export async function readBundledHqBuild(projectRoot: string): Promise<string | null> {
  const program = await readFile(hqEntryScript(projectRoot)).catch(() => null);
  return program && createHash("sha256").update(program).digest("hex");
}
