import { mkdir, readFile, rm, rmdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { parseJson } from "../../../shared/json.ts";
import { isRecord } from "../../../shared/records.ts";
import { exists, unlessMissing } from "../../lib/file-errors.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { rewriteAgentWorkspaces } from "./agent-workspaces.ts";
import { entriesOf, isDue, isLeft, moveEntry } from "./move-entry.ts";
import { readMoveMarkerHqId, writeMarker } from "./move-marker.ts";

export interface HomeMigrationDeps {
  readonly legacyHome: string;
  readonly home: string;
  /** The HQ that the old one becomes, unless an earlier start has chosen one. */
  readonly hqId: string;
  /** Those of the home's "desktop" folder. */
  readonly settings: Pick<SettingsStore, "get" | "set" | "damagedText">;
  readonly isRunning: (desktop: string) => Promise<boolean>;
}

export type HomeMigration =
  "no-legacy" | "hq-running" | { readonly hqId: string; readonly moved: boolean };

/**
 * Moves the legacy home into the data home, and overwrites nothing. Every step can be run again, so
 * the next start finishes a move that was broken off.
 */
export async function migrateToOrvantaHome(deps: HomeMigrationDeps): Promise<HomeMigration> {
  const { legacyHome, home } = deps;
  const begun = await readMoveMarkerHqId(legacyHome);
  const hqId = begun ?? deps.hqId;
  const old = (...names: string[]) => join(legacyHome, ...names);
  const hq = (...names: string[]) => join(home, hqId, ...names);
  const desktop = join(home, "desktop");

  if (await isLeft(old("gateway"))) {
    if (await deps.isRunning(old("desktop"))) return "hq-running";
  } else if (!begun || !(await exists(hq()))) {
    // There never was an HQ, or the user has given up the one that moved.
    return "no-legacy";
  }
  if (!begun) await writeMarker(legacyHome, "is being moved", hq());

  await mkdir(desktop, { recursive: true });
  const steps = [
    await moveEntries(old("gateway"), hq()),
    await moveFileIfAbsent(old("desktop", "gateway-state.json"), hq("gateway-state.json")),
    await moveEntries(old("workspaces"), hq("workspaces")),
    await mergeSettings(old("desktop", "settings.json"), join(desktop, "settings.json"), deps),
    await moveEntries(old("desktop"), desktop),
    await moveFileIfAbsent(old("logs", "gateway.log"), hq("logs", "hq.log")),
    await moveFileIfAbsent(old("logs", "km.log"), join(desktop, "km.log")),
    await rewriteAgentWorkspaces(hq("agents.json"), [
      { from: old("gateway"), to: hq() },
      { from: old("workspaces"), to: hq("workspaces") },
    ]),
  ];
  return { hqId, moved: steps.includes(true) };
}

/** An entry whose name is taken stays where it is. True when something moved. */
async function moveEntries(from: string, to: string): Promise<boolean> {
  if (await moveFileIfAbsent(from, to)) return true;
  if (!(await exists(from))) return false;
  if (!(await stat(to)).isDirectory()) throw new Error(`${to} is not a folder`);
  let moved = false;
  for (const name of await entriesOf(from)) {
    if (await moveFileIfAbsent(join(from, name), join(to, name))) moved = true;
  }
  await rmdir(from).catch(() => undefined);
  return moved;
}

async function moveFileIfAbsent(from: string, to: string): Promise<boolean> {
  const isMoving = await isDue({ from, to });
  if (isMoving) await moveEntry({ from, to });
  return isMoving;
}

/** While the move was blocked, the application may have begun a settings file of its own. */
async function mergeSettings(
  from: string,
  to: string,
  { settings }: HomeMigrationDeps,
): Promise<boolean> {
  if (!(await exists(to))) return false;
  const older = parseJson(await unlessMissing(readFile(from, "utf8")));
  if (!isRecord(older)) return false;
  const newer = await settings.get();
  await settings.set(Object.fromEntries(Object.entries(older).filter(([key]) => !(key in newer))));
  await rm(from);
  return true;
}
