import { copyFile } from "node:fs/promises";
import { join } from "node:path";
import { oneByOne } from "../../shared/one-by-one.ts";
import { readAs } from "../../shared/reader.ts";
import { isRecord, parseJson } from "../../shared/records.ts";
import {
  type DesktopSettings,
  desktopSettings,
  type SettingsPatch,
} from "../../shared/settings.ts";
import { replaceFile } from "../lib/atomic-file.ts";
import { readSmallFile, unlessMissing } from "../lib/files.ts";

export type SettingsStore = ReturnType<typeof createSettingsStore>;

export function createSettingsStore(dataDir: string) {
  const path = join(dataDir, "settings.json");
  const inTurn = oneByOne();
  /** Counts while a virus scanner holds the file: empty settings would lead to another HQ. */
  let lastRead: DesktopSettings = {};
  const take = (settings: unknown) => readAs("settings.json", settings, desktopSettings) ?? {};

  const readText = () => unlessMissing(readSmallFile(path));

  /** null: there is a text, but it holds no settings. */
  async function read(): Promise<DesktopSettings | null> {
    const text = (await readText()) ?? "";
    if (text.trim() === "") return {};
    const value = parseJson(text);
    return isRecord(value) ? value : null;
  }

  /** The damaged file itself stays until the new text is there: the HQ is found by what it names. */
  async function keepCopy(): Promise<void> {
    const kept = `${path}.${Date.now()}.bak`;
    await copyFile(path, kept);
    console.warn(`[settings] settings.json does not parse; kept it as ${kept}`);
  }

  return {
    /**
     * Never fails: a file that can't be read now reads as it was last read or written, one that holds
     * no settings as empty, and an odd value as not set.
     */
    async get() {
      const found = await read().catch(() => undefined);
      if (found !== undefined) lastRead = take(found ?? {});
      return lastRead;
    },

    /** The text of a file that is there but holds no settings, else null. Fails if it can't be read. */
    async damagedText() {
      const text = await readText().catch((error: Error) => {
        throw new Error(`${path} can't be read (${error.message})`, { cause: error });
      });
      const value = text === null ? {} : parseJson(text);
      if (!isRecord(value)) return text;
      lastRead = take(value);
      return null;
    },

    /** Resolves when the change is on disk. */
    set: (patch: SettingsPatch): Promise<void> =>
      inTurn(async () => {
        const current = await read();
        if (!current) await keepCopy();
        const text = JSON.stringify({ ...current, ...patch }, null, 2);
        await replaceFile(path, text);
        lastRead = take(parseJson(text));
      }),
  };
}
