import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { number, orElse, type Read, readAs, reads, record, text } from "../../../shared/reader.ts";
import { parseJson } from "../../../shared/records.ts";
import { replaceFile } from "../../lib/atomic-file.ts";
import { readSmallFile, unlessMissing } from "../../lib/files.ts";
import { isProcessId } from "../process/signals.ts";

/** Where the supervised HQ listens: "desktop-state.json" in its folder. */
export type DesktopState = Read<typeof state>;
const state = record({
  hqId: orElse(text, ""),
  pid: reads(isProcessId),
  startedAt: text,
  port: number,
  channelPort: number,
});

/** Newest first; older versions wrote the last one. */
const NAMES = ["desktop-state.json", "gateway-state.json"] as const;

export async function readDesktopState(dir: string): Promise<DesktopState | null> {
  for (const name of NAMES) {
    // A file that is there but can't be read is no record, and hides the older one.
    const file = await unlessMissing(readSmallFile(join(dir, name))).catch(() => "");
    if (file !== null) return readAs(name, parseJson(file), state) ?? null;
  }
  return null;
}

/** Whether there is a record, also one that can't be read. */
export const hasDesktopState = (dir: string): boolean =>
  NAMES.some((name) => existsSync(join(dir, name)));

export async function writeDesktopState(dir: string, state: DesktopState): Promise<void> {
  await replaceFile(join(dir, NAMES[0]), JSON.stringify(state, null, 2), { flush: false });
}

export async function clearDesktopState(dir: string): Promise<void> {
  for (const name of NAMES) await rm(join(dir, name), { force: true });
}
