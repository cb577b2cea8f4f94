/*
 * Settles which HQ folder this run uses and returns its id and path. The saved settings, or a
 * guess where their file is damaged, go with the list of folders into resolveActiveHqId. A new id
 * gets a folder at once, and prepareHqFolder then completes the folder and saves the choice,
 * except for an HQ that was set up and whose data is away.
 */
import { mkdir } from "node:fs/promises";
import type { DesktopSettings } from "../../../shared/settings.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { newHqId } from "../../lib/hq-id.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { troubleIn } from "../supervisor/troubles.ts";
import {
  type HqListing,
  holdsHq,
  isLocalHqSetUp,
  listHqs,
  resolveActiveHqId,
} from "./hq-folders.ts";
import { thisMacHqLabel } from "./hq-label.ts";
import { createHqFolder, ensureHqMeta, readHqMeta } from "./hq-meta.ts";
import { hqDir, orvantaHome } from "./paths.ts";

export interface HqFolder {
  readonly hqId: string;
  readonly dir: string;
}

/** Chooses the HQ that this run works with and makes sure that its folder is there. */
export async function prepareActiveHq(settings: SettingsStore): Promise<HqFolder> {
  // Follows the progress for the error message: the home until an HQ is chosen, then that HQ's own
  // folder.
  let dir = orvantaHome();
  try {
    // Made once up front, so that comparing ids below shows whether resolveActiveHqId fell back to
    // a new HQ.
    const fresh = newHqId();
    const [damaged, listed] = await Promise.all([settings.damagedText(), listHqs()]);
    const saved = damaged === null ? await settings.get() : await recoverChoice(damaged, listed);
    const hqId = resolveActiveHqId(saved, listed, () => fresh);
    dir = hqDir(hqId);
    if (hqId === fresh) await createHqFolder(dir, hqId, await thisMacHqLabel());
    // The start of the HQ asks for one that is away.
    const isAway = isLocalHqSetUp(saved) && !(await holdsHq(dir));
    // Creating the folder of an HQ that is away would leave an empty one in its place, so nothing
    // is made or saved then.
    if (!isAway) await prepareHqFolder({ hqId, dir }, settings);
    return { hqId, dir };
  } catch (error) {
    const message = errorMessage(error);
    const why = troubleIn(message)?.sentence ?? message;
    throw new Error(`orvanta cannot prepare its HQ folder at ${dir}: ${why}`, { cause: error });
  }
}

export async function prepareHqFolder(
  { hqId, dir }: HqFolder,
  settings: SettingsStore,
): Promise<void> {
  await mkdir(dir, { recursive: true });
  await ensureHqMeta(dir, hqId, thisMacHqLabel);
  if ((await settings.get()).activeHqId !== hqId) await settings.set({ activeHqId: hqId });
}

/** What a damaged settings file most likely said: a new HQ would hide all that the user has. */
async function recoverChoice(text: string, listed: readonly HqListing[]): Promise<DesktopSettings> {
  // Needs no closing quote, as the file may be cut within the id. From "0a000000-0000 the first 13
  // characters are kept and matched as a prefix; fewer than 8 count as no name.
  const named = /"activeHqId"\s*:\s*"([0-9a-f-]{8,})/.exec(text)?.[1];
  // A record without a date, or none that can be read, gives "", which sorts behind the dated
  // ones.
  const dated = await Promise.all(
    listed.map(async (hq) => ({ ...hq, createdAt: (await readHqMeta(hq.dir))?.createdAt ?? "" })),
  );
  const newestFirst = dated.toSorted((a, b) => b.createdAt.localeCompare(a.createdAt));
  const choice =
    newestFirst.find(({ hqId }) => named && hqId.startsWith(named)) ??
    newestFirst.find(({ running }) => running) ??
    newestFirst[0];
  return choice ? { activeHqId: choice.hqId } : {};
}
