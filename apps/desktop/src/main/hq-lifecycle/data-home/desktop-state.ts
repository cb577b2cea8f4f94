import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { replaceFile } from "../../lib/atomic-file.ts";
import { readSmallFile, unlessMissing } from "../../lib/files.ts";
import { isProcessId } from "../process/signals.ts";
/** Where the supervised HQ listens: "desktop-state.json" in its folder. */
export interface DesktopState {
  readonly hqId: string;
  readonly pid: number;
  readonly startedAt: string;
  readonly port: number;
  readonly channelPort: number;
}

/** Newest first; older versions wrote the last one. */
const NAMES = ["desktop-state.json", "gateway-state.json"] as const;

export async function readDesktopState(dir: string): Promise<DesktopState | null> {
  for (const name of NAMES) {
    // A file that is there but can't be read is no record, and hides the older one.
    const text = await unlessMissing(readSmallFile(join(dir, name))).catch(() => "");
    if (text !== null) return parseState(text);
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

function parseState(text: string): DesktopState | null {
  const value = parseJson(text);
  if (!isRecord(value)) return null;
  const { hqId, pid, startedAt, port, channelPort } = value;
  if (!isProcessId(pid) || typeof startedAt !== "string") return null;
  if (typeof port !== "number" || typeof channelPort !== "number") return null;
  return { hqId: typeof hqId === "string" ? hqId : "", pid, startedAt, port, channelPort };
}
