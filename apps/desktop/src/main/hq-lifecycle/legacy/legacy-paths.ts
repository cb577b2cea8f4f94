import { homedir } from "node:os";
import { join } from "node:path";

/** Where the versions before the data home kept everything. */
export const legacyZelkHome = (): string =>
  process.env.ZELK_HOME?.trim() || join(homedir(), ".zelk");

/** The folders over which the very first versions spread their data. */
export interface OldestLayout {
  readonly gateway: string;
  readonly workspaces: string;
  readonly desktop: string;
}

export const oldestLayout = (): OldestLayout => ({
  gateway: getPlatformDataDir("zelk-gateway"),
  workspaces: join(homedir(), "zelk-workspaces"),
  desktop: getPlatformDataDir("zelk"),
});

function getPlatformDataDir(name: string): string {
  if (process.platform === "darwin") return join(homedir(), "Library/Application Support", name);
  return join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), name);
}
