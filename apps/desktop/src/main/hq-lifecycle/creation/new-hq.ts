import { newHqId } from "../../lib/hq-id.ts";
import { thisMacHqLabel } from "../data-home/hq-label.ts";
import { createHqFolder, readHqMeta } from "../data-home/hq-meta.ts";
import { hqDir } from "../data-home/paths.ts";
import type { SettingsStore } from "../settings/settings-store.ts";

/**
 * Makes an empty HQ folder under the old one's name and starts the application again with it, at
 * the first step of the set-up. The old folder stays as it is.
 */
export async function switchToNewHq(deps: {
  readonly currentDir: string;
  readonly settings: SettingsStore;
  readonly relaunch: () => void;
}): Promise<void> {
  const displayName = (await readHqMeta(deps.currentDir))?.displayName ?? (await thisMacHqLabel());
  const hqId = newHqId();
  await createHqFolder(hqDir(hqId), hqId, displayName);
  await deps.settings.set({ activeHqId: hqId, setupCompletedAt: undefined });
  deps.relaunch();
}
