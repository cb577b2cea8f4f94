import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { readLogTail } from "../../log/log-tail.ts";
import { HQ_LOG_HEADER } from "../process/hq-launch.ts";

const PORT_TAKEN = "Another program uses port $1 on this Mac.";

/** What a failed start or the HQ's output calls its trouble, and what the user reads of it. */
const TROUBLES: readonly (readonly [sign: RegExp, sentence: string])[] = [
  [/^Port (\d+) is already in use/, PORT_TAKEN],
  [/EADDRINUSE.*:(\d+)/, PORT_TAKEN],
  [/^HQ failed to start within (\d+)s/, "The HQ did not answer within $1 seconds."],
  [
    /A newer version of the HQ has used this folder/,
    "A newer version of orvanta has used this HQ. Update orvanta.",
  ],
  [/ENOSPC|EDQUOT|disk is full/, "The disk is full. Free some space."],
  [
    /ENOMEM|out of memory|by signal SIGKILL/,
    "The HQ found too little memory. Close other programs.",
  ],
  [
    /not a database|disk image is malformed|SyntaxError.*JSON/,
    "The HQ can't read its data. Restore its folder from a backup.",
  ],
  [
    /MODULE_NOT_FOUND|SyntaxError|^Failed to launch the HQ process: spawn/,
    "The HQ's program is damaged. Install orvanta again.",
  ],
  [
    /EACCES|EPERM|EROFS|readonly database|unable to open database/,
    "The HQ can't write to its folder. Check the folder's permissions.",
  ],
  [/^HQ process exited/, "The HQ stopped before it was ready."],
];

interface Trouble {
  readonly sign: string;
  readonly sentence: string;
}

export function troubleIn(text: string): Trouble | undefined {
  for (const [pattern, told] of TROUBLES) {
    const sign = pattern.exec(text)?.[0];
    if (sign) return { sign, sentence: sign.replace(pattern, told) };
  }
  return undefined;
}

/** Why the HQ that was started last may have ended: the last trouble that its output names. */
export async function traceOfTrouble(dir: string): Promise<unknown> {
  const log = await readLogTail(join(dir, "logs", "hq.log"), 200).catch(() => "");
  // The HQ may have said so much that its first lines are missing.
  const output = log.slice(Math.max(0, log.lastIndexOf(HQ_LOG_HEADER))).split("\n");
  const last = output.findLast((line) => troubleIn(line)) ?? "";
  const sign = troubleIn(last)?.sign;
  return sign ? new Error(sign) : writeFailure(dir);
}

/** A folder that takes nothing more has no room for an HQ's last words either. */
async function writeFailure(dir: string): Promise<unknown> {
  const trial = join(dir, "write-trial");
  try {
    await writeFile(trial, Buffer.alloc(64 * 1024));
    return undefined;
  } catch (error) {
    return error;
  } finally {
    // On Windows it stays while a virus scanner looks at it, which is no trouble of the HQ.
    await rm(trial, { force: true }).catch(() => undefined);
  }
}
