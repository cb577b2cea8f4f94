import { errorMessage } from "../../lib/error-message.ts";
import { type HomeMigrationDeps, migrateToOrvantaHome } from "./home-migration.ts";
import { OlderHqRunsError } from "./legacy-hq.ts";
import { legacyMoveErrorText } from "./legacy-move.ts";
import type { OldestLayout } from "./legacy-paths.ts";
import { readMoveMarkerHqId } from "./move-marker.ts";
import { migrateLegacyLayout } from "./oldest-layout.ts";

type Deps = HomeMigrationDeps & { readonly source: OldestLayout };

/**
 * Carries the data of older versions forward, the oldest layout first. Answers why no HQ may start
 * yet, or null. Nothing is moved to or from a folder that the user has named.
 */
export async function carryOlderDataForward(
  deps: Deps,
  env: NodeJS.ProcessEnv,
): Promise<string | null> {
  if (env.KM_DATA_DIR || env.ZELK_HOME) return null;
  if (await hasChosenHq(deps)) return null;
  // Once the legacy home has moved on, what still lies in the oldest folders is out of date.
  const hasMovedOn = (await readMoveMarkerHqId(deps.legacyHome)) !== null;
  const way = `${deps.source.gateway} to ~/.zelk`;
  const obstacle = hasMovedOn ? null : await obstacleTo(() => migrateLegacyLayout(deps), way);
  if (env.ORVANTA_HOME) return null;
  return obstacle ?? obstacleTo(() => migrateToOrvantaHome(deps), "~/.zelk to ~/.orvanta");
}

/**
 * The user then works with an HQ of the data home, and nothing may take its place: what an older
 * version has left behind, or writes from now on, stays where it is.
 */
async function hasChosenHq({ settings }: Deps): Promise<boolean> {
  const damaged = await settings.damagedText().catch(() => "unreadable");
  return damaged !== null || (await settings.get()).activeHqId !== undefined;
}

/** Why no HQ may start yet; null when nothing is in the way. */
async function obstacleTo(move: () => Promise<void>, way: string): Promise<string | null> {
  try {
    await move();
    return null;
  } catch (error) {
    console.error(`[migrate] could not move ${way}: ${errorMessage(error)}`);
    return error instanceof OlderHqRunsError ? error.message : legacyMoveErrorText(error, way);
  }
}
