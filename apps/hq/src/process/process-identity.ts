import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";

/** The first PowerShell after the computer's start takes seconds. */
const TIMEOUT_MS = process.platform === "win32" ? 10_000 : 1500;

/** Names one process for as long as it lives; a process that reuses its id has another identity. */
export function processIdentity(pid: number): string | null {
  try {
    if (process.platform === "linux") return linuxIdentity(pid);
    if (process.platform === "darwin") {
      const env = { ...process.env, LC_ALL: "C", TZ: "UTC" };
      const started = run("/bin/ps", ["-p", String(pid), "-o", "lstart="], env);
      return started ? `darwin:${started}` : null;
    }
    if (process.platform === "win32") {
      const script = `(Get-Process -Id ${pid} -ErrorAction Stop).StartTime.ToUniversalTime().Ticks`;
      const ticks = run("powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", script]);
      return /^\d+$/.test(ticks) ? `win32:${ticks}` : null;
    }
  } catch {
    // No such process, or no way to look at it.
  }
  return null;
}

function linuxIdentity(pid: number): string | null {
  const bootId = readFileSync("/proc/sys/kernel/random/boot_id", "utf8").trim();
  const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
  // The command name stands in parentheses and may hold some itself.
  const ticks = stat.slice(stat.lastIndexOf(")") + 2).split(/\s+/)[19] ?? "";
  return bootId && /^\d+$/.test(ticks) ? `linux:${bootId}:${ticks}` : null;
}

const run = (command: string, args: string[], env = process.env): string =>
  execFileSync(command, args, {
    env,
    timeout: TIMEOUT_MS,
    windowsHide: true,
    encoding: "utf8",
  }).trim();
