import { errorMessage } from "../../lib/error-message.ts";
import { LEGACY_HQ_RUNNING_TEXT, type LegacyMoveDeps, runLegacyMove } from "./legacy-move.ts";
import type { OldestLayout } from "./legacy-paths.ts";
import { readMoveMarkerHqId } from "./move-marker.ts";
import { migrateLegacyLayout } from "./oldest-layout.ts";

/**
 * Carries the data of older versions forward, the oldest layout first. Answers why no HQ may start
 * yet, or null. Whoever names a folder of his own wants nothing moved to or from it.
 */
export async function carryOlderDataForward(
  deps: LegacyMoveDeps & { readonly source: OldestLayout },
  env: NodeJS.ProcessEnv,
): Promise<string | null> {
  if (env.KM_DATA_DIR || env.ZELK_HOME) return null;
  // Once the legacy home has moved on, what still lies in the oldest folders is out of date.
  const hasMovedOn = (await readMoveMarkerHqId(deps.legacyHome)) !== null;
  const isHeldUp = !hasMovedOn && (await gatherOldestLayout(deps));
  if (env.ORVANTA_HOME) return null;
  if (isHeldUp) return LEGACY_HQ_RUNNING_TEXT;
  const outcome = await runLegacyMove(deps);
  return outcome.kind === "blocked" ? outcome.reason : null;
}

/** True when an HQ still runs there. */
async function gatherOldestLayout(deps: Parameters<typeof migrateLegacyLayout>[0]) {
  try {
    const { hqRunning, moved, notes } = await migrateLegacyLayout(deps);
    for (const line of [...moved, ...notes]) console.info(`[migrate] ${line}`);
    if (hqRunning) console.warn(`[migrate] an older HQ still runs over ${deps.source.gateway}`);
    return hqRunning;
  } catch (error) {
    console.error(`[migrate] failed: ${errorMessage(error)}`);
    return false;
  }
}
