import { readFileSync } from "node:fs";

/** 0 and the negative numbers would name whole groups of processes, and -1 every one. */
export const isProcessId = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) > 0;

export interface ProcessKiller {
  /** On Windows also the polite ones: they cut off what the process still has to do. */
  readonly everySignalKills: boolean;
  /** A process of another user counts too. */
  isAlive(pid: number): boolean;
  signal(pid: number, name: NodeJS.Signals): void;
  signalGroup(groupId: number, name: NodeJS.Signals): void;
}

export const defaultProcessKiller: ProcessKiller = {
  everySignalKills: process.platform === "win32",
  isAlive: (pid) => ["alive", "foreign"].includes(probe(pid)),
  signal(pid, name) {
    if (!isProcessId(pid)) throw new Error(`${pid} is no process id`);
    process.kill(pid, name);
  },
  signalGroup(groupId, name) {
    if (!isProcessId(groupId) || groupId === 1) throw new Error(`${groupId} is no process group`);
    process.kill(-groupId, name);
  },
};

/** Only a process that this user may signal. */
export const processAlive = (pid: number): boolean => probe(pid) === "alive";

function probe(pid: number): "alive" | "foreign" | "gone" {
  if (!isProcessId(pid)) return "gone";
  try {
    process.kill(pid, 0);
    return isZombie(pid) ? "gone" : "alive";
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM" ? "foreign" : "gone";
  }
}

/** A dead process keeps its id until its parent collects it, which an orphan's may never do. */
function isZombie(pid: number): boolean {
  if (process.platform !== "linux") return false;
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
    return stat.charAt(stat.lastIndexOf(")") + 2) === "Z";
  } catch {
    return false;
  }
}
