import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { AbsenceKind } from "../../../shared/failure-kinds.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { readLogTail } from "../../log/log-tail.ts";
import { HQ_LOG_HEADER } from "../process/hq-launch.ts";

export interface Trouble {
  readonly sentence: string;
  readonly kind?: AbsenceKind;
}

export const portTaken = (port: number | string): string =>
  `Another program uses port ${port} on this Mac.`;
export const DAMAGED_PROGRAM = "The HQ's program is damaged. Install orvanta again.";
export const LITTLE_MEMORY = "The HQ does not have enough memory. Close other programs.";

/** What the system, or an HQ's last output, calls a trouble, and what the user reads of it. */
const TROUBLES: readonly (readonly [sign: RegExp, sentence: string, kind?: AbsenceKind])[] = [
  [/EADDRINUSE.*:(\d+)/, portTaken("$1")],
  [
    /A newer version of the HQ has used this folder/,
    "A newer version of orvanta has used this HQ. Update orvanta.",
  ],
  [/ENOSPC|EDQUOT|disk is full/, "The disk is full. Free some space."],
  [/ENOMEM|out of memory/, LITTLE_MEMORY],
  [
    /not a database|disk image is malformed|SyntaxError.*JSON/,
    "The HQ can't read its data. Restore its folder from a backup.",
    "hqDataUnreadable",
  ],
  [/MODULE_NOT_FOUND|SyntaxError/, DAMAGED_PROGRAM],
  [
    /EACCES|EPERM|EROFS|readonly database|unable to open database/,
    "The HQ can't write to its folder. Check the folder's permissions.",
  ],
];

export function troubleIn(text: string): Trouble | undefined {
  for (const [pattern, told, kind] of TROUBLES) {
    const sign = pattern.exec(text)?.[0];
    if (sign) return { sentence: sign.replace(pattern, told), ...(kind && { kind }) };
  }
  return undefined;
}

/** Why the HQ that was started last may have ended: the last trouble that its output names. */
export async function lastTrouble(dir: string): Promise<Trouble | undefined> {
  const log = await readLogTail(join(dir, "logs", "hq.log"), 200).catch(() => "");
  // The HQ may have said so much that its first lines are missing.
  const output = log.slice(Math.max(0, log.lastIndexOf(HQ_LOG_HEADER))).split("\n");
  const last = output.findLast((line) => troubleIn(line));
  return troubleIn(last ?? (await writeFailure(dir)));
}

/** A folder that takes nothing more has no room for an HQ's last words either. */
async function writeFailure(dir: string): Promise<string> {
  const trial = join(dir, "write-trial");
  try {
    await writeFile(trial, Buffer.alloc(64 * 1024));
    return "";
  } catch (error) {
    return errorMessage(error);
  } finally {
    // On Windows it stays while a virus scanner looks at it, which is no trouble of the HQ.
    await rm(trial, { force: true }).catch(() => undefined);
  }
}
