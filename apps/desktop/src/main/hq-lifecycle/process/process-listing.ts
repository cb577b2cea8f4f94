import { runTool } from "../../lib/system-tool.ts";

const PS = process.platform === "darwin" ? "/bin/ps" : "ps";
/** The same for every listing. In the plain one `ps` prints "jürgen" with question marks. */
const LOCALE = process.platform === "darwin" ? "en_US.UTF-8" : "C.UTF-8";
const MIB = 1024 * 1024;

export interface ProcessCommandLine {
  readonly pid: number;
  readonly args: string;
}

export interface ProcessTableRow {
  readonly pid: number;
  readonly ppid: number;
  readonly pgid: number;
  /** Compared only with another listing of this kind. */
  readonly started: string;
}

/** The command line of one process, or of every one; none on Windows or when `ps` fails. */
export async function listProcessCommandLines(pid?: number): Promise<ProcessCommandLine[]> {
  const which = pid === undefined ? ["-A"] : ["-p", String(pid)];
  const lines = await list([...which, "-ww", "-o", "pid=,args="], 10_000, 64 * MIB);
  return lines.flatMap((line) => {
    const [, id, args] = /^\s*(\d+)\s(.*)$/.exec(line) ?? [];
    return id && args !== undefined ? [{ pid: Number(id), args }] : [];
  });
}

export async function listProcessTable(): Promise<ProcessTableRow[]> {
  const lines = await list(["-axo", "pid=,ppid=,pgid=,lstart="], 5000, 16 * MIB);
  return lines.flatMap((line) => {
    const [, pid, ppid, pgid, started] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.*?)\s*$/.exec(line) ?? [];
    return started ? [{ pid: Number(pid), ppid: Number(ppid), pgid: Number(pgid), started }] : [];
  });
}

/** The processes that run an HQ on this folder under one of the instance ids. */
export function commandLineHqPids(
  rows: readonly ProcessCommandLine[],
  dir: string,
  ids: readonly string[],
): number[] {
  return rows
    .filter(({ args }) => {
      const line = ` ${args} `;
      return (
        line.includes(` --data-dir ${dir} `) &&
        ids.some((id) => line.includes(` --hq-instance ${id} `))
      );
    })
    .map(({ pid }) => pid);
}

async function list(args: string[], timeout: number, maxBuffer: number): Promise<string[]> {
  if (process.platform === "win32") return [];
  const options = { timeout, maxBuffer, env: { LC_ALL: LOCALE } };
  return (await runTool(PS, args, options).catch(() => "")).split("\n");
}
