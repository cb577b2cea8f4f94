import { rm } from "node:fs/promises";
import { newHqId } from "../../lib/hq-id.ts";
import type { HqFolder } from "../data-home/active-hq-folder.ts";
import { thisMacHqLabel } from "../data-home/hq-label.ts";
import { createHqFolder, readHqMeta } from "../data-home/hq-meta.ts";
import { hqDir } from "../data-home/paths.ts";

/**
 * Makes an empty HQ folder and starts the application again with it, at the first step of the set-up.
 * The old folder stays as it is.
 */
export async function switchToNewHq(
  deps: {
    /** The HQ that is reset. It has the same owner for sure, so the new one takes over its name. */
    readonly reset?: HqFolder;
    /** Fails where the choice of a folder could not be stored. */
    readonly assertChoiceCanBeStored: () => Promise<void>;
    /** Makes it the HQ in use, on disk, with its set-up yet to come. */
    readonly chooseNewFolder: (hqId: string) => Promise<void>;
    readonly relaunch: () => void;
  },
  /** Can't be undone, so all that a full disk would refuse is done before. */
  giveUpOldHq: () => Promise<void> = async () => {},
): Promise<void> {
  const { reset } = deps;
  const displayName =
    (reset && (await readHqMeta(reset.dir)))?.displayName ?? (await thisMacHqLabel());
  const hqId = newHqId();
  const dir = hqDir(hqId);
  try {
    await createHqFolder(dir, hqId, displayName, reset && { replaces: reset.hqId });
    await deps.assertChoiceCanBeStored();
    await giveUpOldHq();
    await deps.chooseNewFolder(hqId);
  } catch (error) {
    await rm(dir, { recursive: true, force: true }).catch(() => undefined);
    throw error;
  }
  deps.relaunch();
}
