import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { flag, optional, orElse, type Read, readAs, record, text } from "../../../shared/reader.ts";
import { parseJson } from "../../../shared/records.ts";
import { replaceFile } from "../../lib/atomic-file.ts";
import { unlessMissing } from "../../lib/files.ts";

/** What the application knows about an HQ folder: "hq.json". */
export type HqMeta = Read<typeof meta>;
const meta = record({
  hqId: text,
  displayName: text,
  createdAt: orElse(text, ""),
  /** The identity that an older version kept for its only HQ was offered to this one. */
  legacyIssuedChecked: optional(flag),
  /** This HQ never takes over the bearers that an older version kept for its only HQ. */
  skipLegacyBearers: optional(flag),
  /** The id of the HQ that was given up for this one. */
  replaces: optional(text),
  /** The id under which an account had this HQ when it was reset. It still belongs to that account. */
  ownedAs: optional(text),
  /** The account has yet to hear of the name. */
  isNameUnsent: optional(flag),
});

export const readHqMeta = (dir: string): Promise<HqMeta | null> =>
  readRecord(dir).catch(() => null);

/** Fails when there may be a record that can't be read now. */
async function readRecord(dir: string): Promise<HqMeta | null> {
  const file = await unlessMissing(readFile(join(dir, "hq.json"), "utf8"));
  return file === null ? null : (readAs("hq.json", parseJson(file), meta) ?? null);
}

export async function writeHqMeta(dir: string, meta: HqMeta): Promise<void> {
  await replaceFile(join(dir, "hq.json"), `${JSON.stringify(meta, null, 2)}\n`, { mode: 0o600 });
}

/**
 * An older folder without "hq.json" gets one, and still takes over the older version's bearers. A
 * file that a virus scanner holds for a moment stays: it has the name that the user gave the HQ.
 */
export async function ensureHqMeta(
  dir: string,
  hqId: string,
  readLabel: () => Promise<string>,
): Promise<void> {
  const hasRecord = await readRecord(dir).then(Boolean, () => true);
  if (hasRecord) return;
  const createdAt = new Date().toISOString();
  await writeHqMeta(dir, { hqId, displayName: await readLabel(), createdAt });
}

export async function createHqFolder(
  dir: string,
  hqId: string,
  displayName: string,
  more: Pick<HqMeta, "replaces"> = {},
): Promise<void> {
  await mkdir(dir, { recursive: true });
  const createdAt = new Date().toISOString();
  await writeHqMeta(dir, { hqId, displayName, createdAt, skipLegacyBearers: true, ...more });
}

export async function takesLegacyBearers(dir: string): Promise<boolean> {
  return !(await readHqMeta(dir))?.skipLegacyBearers;
}
