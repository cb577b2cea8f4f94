import { errorMessage } from "../../lib/error-message.ts";
import {
  LEGACY_HQ_RUNNING_TEXT,
  type LegacyMoveDeps,
  legacyMoveErrorText,
  runLegacyMove,
} from "./legacy-move.ts";
import type { OldestLayout } from "./legacy-paths.ts";
import { readMoveMarkerHqId } from "./move-marker.ts";
import { migrateLegacyLayout } from "./oldest-layout.ts";

type Deps = LegacyMoveDeps & { readonly source: OldestLayout };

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
  const obstacle = hasMovedOn ? null : await gatherOldestLayout(deps);
  if (env.ORVANTA_HOME) return null;
  return obstacle ?? runLegacyMove(deps);
}

/**
 * The user then works with an HQ of the data home, and nothing may take its place: what an older
 * version has left behind, or writes from now on, stays where it is.
 */
async function hasChosenHq({ settings }: Deps): Promise<boolean> {
  const damaged = await settings.damagedText().catch(() => "unreadable");
  return damaged !== null || (await settings.get()).activeHqId !== undefined;
}

async function gatherOldestLayout(deps: Deps): Promise<string | null> {
  const { gateway } = deps.source;
  try {
    if ((await migrateLegacyLayout(deps)) !== "hq-running") return null;
    console.warn(`[migrate] an older HQ still runs over ${gateway}`);
    return LEGACY_HQ_RUNNING_TEXT;
  } catch (error) {
    console.error(`[migrate] failed: ${errorMessage(error)}`);
    return legacyMoveErrorText(error, `${gateway} to ~/.zelk`);
  }
}
