import { homedir } from "node:os";
import { join } from "node:path";
import { InvalidHqIdError, isHqId } from "../../lib/hq-id.ts";

/** Holds one folder for each HQ and one for the application. */
export function orvantaHome(env = process.env): string {
  return env.ORVANTA_HOME?.trim() || join(homedir(), ".orvanta");
}

export function hqDir(hqId: string): string {
  if (!isHqId(hqId)) throw new InvalidHqIdError(hqId);
  return join(orvantaHome(), hqId);
}

export function desktopDir(env = process.env): string {
  return join(orvantaHome(env), "desktop");
}

export const kmLogPath = (): string => join(desktopDir(), "km.log");

/** Where the settings and the conversation cache lie: read it once, when the application starts. */
export function applicationDataDir(env = process.env): string {
  return env.KM_DATA_DIR || desktopDir(env);
}

/**
 * The data home of a run that keeps everything below `KM_DATA_DIR`. A home that the user chose
 * wins; the one that the application's bundle sets is no choice of his.
 */
export function profileHqHome(
  env: NodeJS.ProcessEnv,
  bundleHome: () => string | null,
): string | null {
  if (!env.KM_DATA_DIR) return null;
  const home = env.ORVANTA_HOME?.trim();
  if (home && home !== bundleHome()?.trim()) return null;
  return join(env.KM_DATA_DIR, "orvanta");
}
