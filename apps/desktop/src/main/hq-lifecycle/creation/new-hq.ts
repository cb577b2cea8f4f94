import { newHqId } from "../../lib/hq-id.ts";
import { thisMacHqLabel } from "../data-home/hq-label.ts";
import { createHqFolder, readHqMeta } from "../data-home/hq-meta.ts";
import { hqDir } from "../data-home/paths.ts";

/**
 * Makes an empty HQ folder under the old one's name and starts the application again with it, at
 * the first step of the set-up. The old folder stays as it is.
 */
export async function switchToNewHq(deps: {
  readonly currentDir: string;
  /** Makes it the HQ in use, on disk, with its set-up yet to come. */
  readonly chooseNewFolder: (hqId: string) => Promise<void>;
  readonly relaunch: () => void;
}): Promise<void> {
  const displayName = (await readHqMeta(deps.currentDir))?.displayName ?? (await thisMacHqLabel());
  const hqId = newHqId();
  await createHqFolder(hqDir(hqId), hqId, displayName);
  await deps.chooseNewFolder(hqId);
  deps.relaunch();
}
