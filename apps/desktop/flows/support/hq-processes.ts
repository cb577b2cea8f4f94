import { existsSync, globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

/** The process ids of the HQs that run in one application's data folder, or in a user's home. */
export const runningHqs = (data: string): number[] =>
  globSync(join(data, "{orvanta,.orvanta}/*/ports.json")).flatMap((file) => {
    const { pid } = JSON.parse(readFileSync(file, "utf8"));
    return serves(pid, data) ? [pid] : [];
  });

/** HQs outlive their application, but not their test. */
export async function endHqs(data: string): Promise<void> {
  for (const pid of runningHqs(data)) {
    process.kill(pid, "SIGKILL");
    while (serves(pid, data)) await sleep(20);
  }
}

// An old file may name a process that has long become someone else's.
function serves(pid: number, data: string): boolean {
  const commandLine = `/proc/${pid}/cmdline`;
  return existsSync(commandLine) && readFileSync(commandLine, "utf8").includes(data);
}
