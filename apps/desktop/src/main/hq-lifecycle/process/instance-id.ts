import { createHash, randomBytes } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { createFileOnce, replaceFile } from "../../lib/atomic-file.ts";

const INSTANCE_ID = /^[0-9a-f]{32}$/;

/** The id by which the HQ's command line is found again. */
export async function readHqInstanceId(dir: string): Promise<string | null> {
  const text = (await readFile(pathIn(dir), "utf8").catch(() => "")).trim();
  return INSTANCE_ID.test(text) ? text : null;
}

/** Two launches at the same moment get the same id. */
export async function readOrCreateHqInstanceId(dir: string): Promise<string> {
  const fresh = randomBytes(16).toString("hex");
  await mkdir(dir, { recursive: true });
  if (await createFileOnce(pathIn(dir), `${fresh}\n`, { mode: 0o600 })) return fresh;
  const existing = await readHqInstanceId(dir);
  if (existing) return existing;
  await replaceFile(pathIn(dir), `${fresh}\n`, { mode: 0o600 });
  return (await readHqInstanceId(dir)) ?? fresh;
}

/** What HQs of older versions carry instead. */
export function hqInstanceMarker(bearer: string): string {
  return createHash("sha256").update(`orvanta-hq-instance\0${bearer}`).digest("hex").slice(0, 32);
}

const pathIn = (dir: string) => join(dir, "hq-instance-id");
