import { randomUUID } from "node:crypto";
import { renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { processIdentity } from "./process-identity.ts";

export interface RunningHq {
  readonly managementPort: number;
  readonly channelPort: number;
  readonly startedAt: string;
}

/**
 * Tells others who runs here. The files stay when the HQ ends: with its process gone they prove
 * nothing, while removing them would hit the files of an HQ that starts at that moment.
 */
export function announceRunningHq(
  dataDir: string,
  hq: RunningHq,
  identity = processIdentity(process.pid),
): void {
  const { pid } = process;
  const lock = { pid, startedAt: hq.startedAt, ...(identity ? { processIdentity: identity } : {}) };
  writeWhole(join(dataDir, "hq.lock"), lock);
  writeWhole(join(dataDir, "ports.json"), { ...hq, pid });
}

/** Readers never see half a file. */
export function writeWhole(path: string, value: unknown): void {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, `${JSON.stringify(value, null, 2)}\n`, { flush: true });
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
