import { globSync, readFileSync } from "node:fs";

export interface Process {
  readonly pid: number;
  readonly group: number;
  readonly session: number;
  /** The processor time that it has used. */
  readonly seconds: number;
}

const TICKS_PER_SECOND = 100;

/** What runs on this computer. Only Linux tells it in files. */
export function runningProcesses(): Process[] {
  return globSync("/proc/[0-9]*/stat").flatMap((file) => {
    let text: string;
    try {
      text = readFileSync(file, "utf8");
    } catch {
      return []; // It has just ended.
    }
    // The second field is the name, which may hold anything.
    const [state, _parent, group, session, ...rest] = text.split(") ").at(-1)?.split(" ") ?? [];
    if (state === "Z") return [];
    const seconds = (Number(rest[7]) + Number(rest[8])) / TICKS_PER_SECOND;
    return {
      pid: Number.parseInt(text, 10),
      group: Number(group),
      session: Number(session),
      seconds,
    };
  });
}
