import { join } from "node:path";
import { errorMessage } from "../../lib/error-message.ts";
import { isKeychainTimeout } from "../../lib/failures.ts";
import { errorCode } from "../../lib/files.ts";
import { ensureHqMeta, readHqMeta, writeHqMeta } from "../data-home/hq-meta.ts";
import { type HomeMigrationDeps, migrateToOrvantaHome } from "./home-migration.ts";
import { writeMarker } from "./move-marker.ts";
export const LEGACY_HQ_RUNNING_TEXT =
  "An older orvanta HQ is still running. Quit it, then click Try again. If it runs as a background service, run: launchctl unload com.zelk.selfhost";

export const legacyMoveErrorText = (error: unknown, way = "~/.zelk to ~/.orvanta"): string =>
  `orvanta could not move your data from ${way}: ${describeMoveError(error)}. Fix the folder, then click Try again.`;

/** Why no HQ may start yet; null when nothing is in the way. */
export type LegacyMoveOutcome = string | null;

export interface LegacyMoveDeps extends HomeMigrationDeps {
  readonly hqLabel: () => Promise<string>;
}

/** Makes the HQ of the legacy home the active HQ of the data home. Never fails. */
export async function runLegacyMove(deps: LegacyMoveDeps): Promise<LegacyMoveOutcome> {
  try {
    const migration = await migrateToOrvantaHome(deps);
    if (migration === "hq-running") {
      console.warn(
        "[migrate] an older HQ still runs over ~/.zelk/gateway; no HQ starts until it stops",
      );
      return LEGACY_HQ_RUNNING_TEXT;
    }
    if (migration === "moved") await finishHqFolder(deps);
    return null;
  } catch (error) {
    console.error(`[migrate] could not move ~/.zelk: ${errorMessage(error)}`);
    return legacyMoveErrorText(error);
  }
}

/** The choice of the HQ comes last: from then on the move is over. */
async function finishHqFolder(deps: LegacyMoveDeps): Promise<void> {
  const { hqId } = deps;
  const dir = join(deps.home, hqId);
  await ensureHqMeta(dir, hqId, deps.hqLabel);
  await writeMarker(deps.legacyHome, "moved", dir);
  await deps.settings.set({ activeHqId: hqId });
  console.info(`[migrate] moved ~/.zelk to ${dir}`);
}

/**
 * Hands the older version's relay identity to the HQ that moved, once. It waits for the keychain, so
 * it is asked for when somebody needs the identity. The HQ works without it, and the next one to ask
 * tries again.
 */
export async function moveRelayIdentity(
  dir: string,
  /** True when there was one. */
  migrateKeychain: (hqId: string) => Promise<boolean>,
): Promise<void> {
  const meta = await readHqMeta(dir);
  if (!meta || meta.legacyIssuedChecked) return;
  const { hqId } = meta;
  try {
    if (await migrateKeychain(hqId)) {
      console.info(`[migrate] moved the relay identity to HQ ${hqId}`);
    }
    await writeHqMeta(dir, { ...meta, legacyIssuedChecked: true });
  } catch (error) {
    if (isKeychainTimeout(error)) throw error;
    console.warn(`[migrate] could not move the relay identity: ${errorMessage(error)}`);
  }
}

function describeMoveError(error: unknown): string {
  switch (errorCode(error)) {
    case "EACCES":
    case "EPERM": {
      const { path } = error as NodeJS.ErrnoException;
      return `orvanta has no permission to change a folder${path ? ` (${path})` : ""}`;
    }
    case "ENOSPC":
    case "EDQUOT":
      return "the disk is full";
    default:
      return errorMessage(error).replace(/\.$/, "");
  }
}
