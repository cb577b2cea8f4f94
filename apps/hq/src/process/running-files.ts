import { join } from "node:path";
import { replaceJson } from "../store/replace-file.ts";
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
export function announceRunningHq(dataDir: string, hq: RunningHq): void {
  const { pid } = process;
  const lock = { pid, startedAt: hq.startedAt, processIdentity: processIdentity(pid) ?? undefined };
  replaceJson(join(dataDir, "hq.lock"), lock);
  replaceJson(join(dataDir, "ports.json"), { ...hq, pid });
}
