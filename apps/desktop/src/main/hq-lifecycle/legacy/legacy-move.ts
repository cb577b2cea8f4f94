import { join } from "node:path";
import { errorMessage } from "../../lib/error-message.ts";
import { errorCode } from "../../lib/file-errors.ts";
import { type HqMeta, readHqMeta, writeHqMeta } from "../data-home/hq-meta.ts";
import { type HomeMigrationDeps, migrateToOrvantaHome } from "./home-migration.ts";

export const LEGACY_HQ_RUNNING_TEXT =
  "An older orvanta HQ is still running. Quit it, then click Try again. If it runs as a background service, run: launchctl unload com.zelk.selfhost";

export const legacyMoveErrorText = (error: unknown): string =>
  `orvanta could not move your data from ~/.zelk to ~/.orvanta: ${describeMoveError(error)}. Fix the folder, then click Try again.`;

export type LegacyMoveOutcome =
  | { readonly kind: "blocked"; readonly reason: string }
  | { readonly kind: "nothing" }
  | { readonly kind: "moved" | "already-moved"; readonly hqId: string };

export interface LegacyMoveDeps extends HomeMigrationDeps {
  readonly hqLabel: () => Promise<string>;
  /** Hands the older version's relay identity to this HQ; true when there was one. */
  readonly migrateKeychain: (hqId: string) => Promise<boolean>;
}

/** Makes the HQ of the legacy home the active HQ of the data home. Never fails. */
export async function runLegacyMove(deps: LegacyMoveDeps): Promise<LegacyMoveOutcome> {
  try {
    const migration = await migrateToOrvantaHome(deps);
    if (migration === "no-legacy") return { kind: "nothing" };
    if (migration === "hq-running") {
      console.warn(
        "[migrate] an older HQ still runs over ~/.zelk/gateway; no HQ starts until it stops",
      );
      return { kind: "blocked", reason: LEGACY_HQ_RUNNING_TEXT };
    }
    const { hqId, moved } = migration;
    const dir = join(deps.home, hqId);
    const meta = await finishHqFolder(deps, dir, migration);
    if (moved || !meta.legacyIssuedChecked) await moveRelayIdentity(deps, dir, hqId, meta);
    return { kind: moved ? "moved" : "already-moved", hqId };
  } catch (error) {
    console.error(`[migrate] could not move ~/.zelk: ${errorMessage(error)}`);
    return { kind: "blocked", reason: legacyMoveErrorText(error) };
  }
}

/**
 * "hq.json" comes last. Without it the move was broken off and the HQ is still to be chosen; with
 * it, another active HQ is the user's own later choice.
 */
async function finishHqFolder(
  { settings, hqLabel }: LegacyMoveDeps,
  dir: string,
  { hqId, moved }: { readonly hqId: string; readonly moved: boolean },
): Promise<HqMeta> {
  const found = await readHqMeta(dir);
  if (moved || !found) {
    await settings.set({ activeHqId: hqId });
    console.info(`[migrate] moved ~/.zelk to ${dir}`);
  }
  if (found) return found;
  const meta = { hqId, displayName: await hqLabel(), createdAt: new Date().toISOString() };
  await writeHqMeta(dir, meta);
  return meta;
}

/** The HQ works without it, and the next start tries again. */
async function moveRelayIdentity(deps: LegacyMoveDeps, dir: string, hqId: string, meta: HqMeta) {
  try {
    if (await deps.migrateKeychain(hqId)) {
      console.info(`[migrate] moved the relay identity to HQ ${hqId}`);
    }
    await writeHqMeta(dir, { ...meta, legacyIssuedChecked: true });
  } catch (error) {
    console.warn(`[migrate] could not move the relay identity: ${errorMessage(error)}`);
  }
}

function describeMoveError(error: unknown): string {
  switch (errorCode(error)) {
    case "EXDEV":
      return "~/.zelk and ~/.orvanta are on different disks";
    case "EACCES":
    case "EPERM": {
      const { path } = error as NodeJS.ErrnoException;
      return `orvanta has no permission to change a folder${path ? ` (${path})` : ""}`;
    }
    case "ENOSPC":
      return "the disk is full";
    default:
      return errorMessage(error).replace(/\.$/, "");
  }
}
