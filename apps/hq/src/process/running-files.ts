import { readFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { getProcessIdentity } from "@orvanta/desktop/process-identity.ts";
import { isRecord, parseJson } from "@orvanta/desktop/shared/records.ts";
import { replaceJson } from "../store/replace-file.ts";

export interface RunningHq {
  readonly managementPort: number;
  readonly channelPort: number;
  readonly startedAt: string;
}

/**
 * Writes down who runs here. The function that it returns does so again when the files are lost.
 * They stay when the HQ ends: with its process gone they prove nothing, while removing them would
 * hit the files of an HQ that starts at that moment.
 */
export async function announceRunningHq(dataDir: string, hq: RunningHq): Promise<() => void> {
  const { pid } = process;
  const { startedAt } = hq;
  const computer = hostname();
  const processIdentity = (await getProcessIdentity(pid)) ?? undefined;
  const lock = { pid, startedAt, processIdentity, computer };
  const files = { "hq.lock": lock, "ports.json": { ...hq, pid } };

  const isTold = (name: string) => readRecord(join(dataDir, name)).startedAt === startedAt;
  const announce = () => {
    for (const [name, content] of Object.entries(files)) replaceJson(join(dataDir, name), content);
  };
  announce();
  return () => {
    if (Object.keys(files).every(isTold)) return;
    // Two HQs that share a synced folder would replace each other's lock for ever.
    const { computer: other = computer } = readRecord(join(dataDir, "hq.lock"));
    if (other === computer) announce();
  };
}

function readRecord(path: string): Readonly<Record<string, unknown>> {
  try {
    const value = parseJson(readFileSync(path, "utf8"));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}
