import { statSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { type DesktopSettings, isLocalHqInUse } from "../../../shared/settings.ts";
import { exists } from "../../lib/files.ts";
import { isHqId, newHqId } from "../../lib/hq-id.ts";
import { readPortsFile } from "../process/running-files.ts";
import { defaultProcessKiller } from "../process/signals.ts";
import { hqDir, orvantaHome } from "./paths.ts";

export interface HqListing {
  readonly hqId: string;
  readonly dir: string;
  readonly running: boolean;
}

/** One of these makes a folder an HQ folder. */
const MARKERS = ["hq.json", "hq.lock", "ports.json", "relay-gateway-key", "agents.json"];

export async function listHqs(home = orvantaHome()): Promise<HqListing[]> {
  const names = await readdir(home).catch(() => []);
  const found = await Promise.all(names.filter(isHqId).map((hqId) => describe(hqId, home)));
  return found.filter((hq) => hq !== null).sort((a, b) => (a.hqId < b.hqId ? -1 : 1));
}

async function describe(hqId: string, home: string): Promise<HqListing | null> {
  const dir = join(home, hqId);
  if (!(await holdsHq(dir).catch(() => false))) return null;
  const ports = await readPortsFile(dir);
  return { hqId, dir, running: ports !== null && defaultProcessKiller.isAlive(ports.pid) };
}

/**
 * Whether an HQ's data lies here: not while its disk is away, nor in an empty folder that somebody
 * has made in its place. Fails when nobody can tell.
 */
export async function holdsHq(dir: string): Promise<boolean> {
  return (await Promise.all(MARKERS.map((name) => exists(join(dir, name))))).includes(true);
}

/** Such an HQ is never given up unasked: its folder may come back. */
export const isLocalHqSetUp = (saved: DesktopSettings): boolean =>
  Boolean(saved.setupCompletedAt) && isLocalHqInUse(saved);

/**
 * The saved choice, else the only HQ there is. Of several none is picked: the user gets a new one
 * rather than someone else's.
 */
export function resolveActiveHqId(
  saved: DesktopSettings,
  listed: readonly Pick<HqListing, "hqId">[],
  makeId: () => string = newHqId,
  hasFolder: (hqId: string) => boolean = folderExists,
): string {
  const { activeHqId } = saved;
  const isKept = (id: string) =>
    isLocalHqSetUp(saved) || listed.some(({ hqId }) => hqId === id) || hasFolder(id);
  if (activeHqId && isHqId(activeHqId) && isKept(activeHqId)) return activeHqId;
  const [only, ...others] = listed;
  return only && others.length === 0 ? only.hqId : makeId();
}

const folderExists = (hqId: string) =>
  statSync(hqDir(hqId), { throwIfNoEntry: false })?.isDirectory() ?? false;
