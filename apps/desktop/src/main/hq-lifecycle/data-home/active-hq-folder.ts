import { mkdir } from "node:fs/promises";
import type { DesktopSettings, SettingsPatch } from "../../../shared/settings.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { newHqId } from "../../lib/hq-id.ts";
import { listHqs, resolveActiveHqId } from "./hq-folders.ts";
import { thisMacHqLabel } from "./hq-label.ts";
import { createHqFolder, readHqMeta, writeHqMeta } from "./hq-meta.ts";
import { hqDir, orvantaHome } from "./paths.ts";

export interface HqFolder {
  readonly hqId: string;
  readonly dir: string;
}

interface Settings {
  get(): Promise<DesktopSettings>;
  set(patch: SettingsPatch): Promise<void>;
}

/** Chooses the HQ that this run works with and makes sure that its folder is there. */
export async function prepareActiveHq(settings: Settings): Promise<HqFolder> {
  let dir = orvantaHome();
  try {
    const fresh = newHqId();
    const hqId = resolveActiveHqId(await settings.get(), await listHqs(), () => fresh);
    dir = hqDir(hqId);
    if (hqId === fresh) await createHqFolder(dir, hqId, await thisMacHqLabel());
    await prepareHqFolder({ hqId, dir }, settings);
    return { hqId, dir };
  } catch (error) {
    throw new Error(`orvanta cannot prepare its HQ folder at ${dir}: ${errorMessage(error)}`, {
      cause: error,
    });
  }
}

/** An older folder without "hq.json" gets one, and still takes over the older version's bearers. */
export async function prepareHqFolder({ hqId, dir }: HqFolder, settings: Settings): Promise<void> {
  await mkdir(dir, { recursive: true });
  if (!(await readHqMeta(dir))) {
    const createdAt = new Date().toISOString();
    await writeHqMeta(dir, { hqId, displayName: await thisMacHqLabel(), createdAt });
  }
  if ((await settings.get()).activeHqId !== hqId) await settings.set({ activeHqId: hqId });
}
