import { mkdir, readFile, rm, rmdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { exists, unlessMissing } from "../../lib/files.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { ensureHqMeta } from "../data-home/hq-meta.ts";
import { rewriteAgentWorkspaces } from "./agent-workspaces.ts";
import { OlderHqRunsError } from "./legacy-hq.ts";
import { entriesOf, isDue, isLeft, moveEntry } from "./move-entry.ts";
import { readMoveMarkerHqId, writeMarker } from "./move-marker.ts";

export interface HomeMigrationDeps {
  readonly legacyHome: string;
  readonly home: string;
  /** The HQ that the old one becomes. */
  readonly hqId: string;
  /** Those of the home's "desktop" folder. */
  readonly settings: SettingsStore;
  readonly isRunning: (desktop: string) => Promise<boolean>;
  readonly hqLabel: () => Promise<string>;
}

/**
 * Moves the legacy home into the data home, and overwrites nothing. Its HQ becomes the active one.
 * Every step can be run again, so the next start finishes a move that was broken off.
 */
export async function migrateToOrvantaHome(deps: HomeMigrationDeps): Promise<void> {
  const { legacyHome, home, hqId } = deps;
  const hasBegun = (await readMoveMarkerHqId(legacyHome)) !== null;
  const old = (...names: string[]) => join(legacyHome, ...names);
  const hq = (...names: string[]) => join(home, hqId, ...names);
  const desktop = join(home, "desktop");

  if (await isLeft(old("gateway"))) {
    if (await deps.isRunning(old("desktop"))) throw new OlderHqRunsError();
  } else if (!hasBegun || !(await exists(hq()))) {
    // There never was an HQ, or the user has given up the one that moved.
    return;
  }
  if (!hasBegun) await writeMarker(legacyHome, "is being moved", hq());

  await mkdir(desktop, { recursive: true });
  await moveEntries(old("gateway"), hq());
  await moveFileIfAbsent(old("desktop", "gateway-state.json"), hq("gateway-state.json"));
  await moveEntries(old("workspaces"), hq("workspaces"));
  await mergeSettings(old("desktop", "settings.json"), join(desktop, "settings.json"), deps);
  await moveEntries(old("desktop"), desktop);
  await moveFileIfAbsent(old("logs", "gateway.log"), hq("logs", "hq.log"));
  await moveFileIfAbsent(old("logs", "km.log"), join(desktop, "km.log"));
  await rewriteAgentWorkspaces(hq("agents.json"), [
    { from: old("gateway"), to: hq() },
    { from: old("workspaces"), to: hq("workspaces") },
  ]);
  await ensureHqMeta(hq(), hqId, deps.hqLabel);
  await writeMarker(legacyHome, "moved", hq());
  // From now on the move is over.
  await deps.settings.set({ activeHqId: hqId });
  console.info(`[migrate] moved ~/.zelk to ${hq()}`);
}

/** An entry whose name is taken stays where it is. */
async function moveEntries(from: string, to: string): Promise<void> {
  await moveFileIfAbsent(from, to);
  if (!(await exists(from))) return;
  if (!(await stat(to)).isDirectory()) throw new Error(`${to} is not a folder`);
  for (const name of await entriesOf(from)) {
    await moveFileIfAbsent(join(from, name), join(to, name));
  }
  await rmdir(from).catch(() => undefined);
}

async function moveFileIfAbsent(from: string, to: string): Promise<void> {
  if (await isDue({ from, to })) await moveEntry({ from, to });
}

/** While the move was blocked, the application may have begun a settings file of its own. */
async function mergeSettings(
  from: string,
  to: string,
  { settings }: HomeMigrationDeps,
): Promise<void> {
  if (!(await exists(to))) return;
  const older = parseJson(await unlessMissing(readFile(from, "utf8")));
  if (!isRecord(older)) return;
  const newer = await settings.get();
  await settings.set(Object.fromEntries(Object.entries(older).filter(([key]) => !(key in newer))));
  await rm(from);
}
