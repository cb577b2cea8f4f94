import { statSync } from "node:fs";
import { access, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { DesktopSettings } from "../../../shared/settings.ts";
import { isHqId, newHqId } from "../../lib/hq-id.ts";
import { type PortsFile, readPortsFile } from "../process/running-files.ts";
import { defaultProcessKiller } from "../process/signals.ts";
import { readHqMeta } from "./hq-meta.ts";
import { hqDir, orvantaHome } from "./paths.ts";

export interface HqListing {
  readonly hqId: string;
  readonly dir: string;
  readonly displayName: string;
  readonly ports: PortsFile | null;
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
  if (!(await isFolder(dir)) || !(await hasMarker(dir))) return null;
  const [ports, meta] = await Promise.all([readPortsFile(dir), readHqMeta(dir)]);
  return {
    hqId,
    dir,
    displayName: meta?.displayName ?? hqId.slice(0, 8),
    ports,
    running: ports !== null && defaultProcessKiller.isAlive(ports.pid),
  };
}

const isFolder = (path: string) =>
  stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  );

async function hasMarker(dir: string): Promise<boolean> {
  const present = await Promise.allSettled(MARKERS.map((name) => access(join(dir, name))));
  return present.some(({ status }) => status === "fulfilled");
}

/**
 * The saved choice, else the only HQ there is. Of several none is picked: the user gets a new one
 * rather than someone else's.
 */
export function resolveActiveHqId(
  { activeHqId }: DesktopSettings,
  listed: readonly Pick<HqListing, "hqId">[],
  makeId: () => string = newHqId,
  hasFolder: (hqId: string) => boolean = folderExists,
): string {
  const isThere = (id: string) => listed.some(({ hqId }) => hqId === id) || hasFolder(id);
  if (activeHqId && isHqId(activeHqId) && isThere(activeHqId)) return activeHqId;
  const [only, ...others] = listed;
  return only && others.length === 0 ? only.hqId : makeId();
}

const folderExists = (hqId: string) =>
  statSync(hqDir(hqId), { throwIfNoEntry: false })?.isDirectory() ?? false;
