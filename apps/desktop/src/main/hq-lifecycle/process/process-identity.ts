import { readFile } from "node:fs/promises";
import { runTool, type ToolOptions } from "../../lib/system-tool.ts";
import { isProcessId } from "./signals.ts";

/**
 * Names one process for as long as it lives; a process that reuses its id has another identity.
 * The HQ writes its own into "hq.lock" by it too.
 */
export async function getProcessIdentity(pid: number): Promise<string | null> {
  if (!isProcessId(pid)) return null;
  try {
    return (await startOf[process.platform]?.(pid)) ?? null;
  } catch {
    return null;
  }
}

const LIMITS: ToolOptions = { timeout: 1500, maxBuffer: 4096 };
/** Its first start after the computer's takes seconds. */
const POWERSHELL_LIMITS: ToolOptions = { ...LIMITS, timeout: 10_000 };

const startOf: Partial<Record<NodeJS.Platform, (pid: number) => Promise<string | null>>> = {
  async linux(pid) {
    const [stat, bootId] = await Promise.all([
      readFile(`/proc/${pid}/stat`, "utf8"),
      readFile("/proc/sys/kernel/random/boot_id", "utf8"),
    ]);
    return linuxIdentity(stat, bootId);
  },
  async darwin(pid) {
    const started = await runTool("/bin/ps", ["-p", String(pid), "-o", "lstart="], {
      ...LIMITS,
      env: { LC_ALL: "C", TZ: "UTC" },
    });
    return started.trim() ? `darwin:${started.trim()}` : null;
  },
  async win32(pid) {
    const script = `(Get-Process -Id ${pid} -ErrorAction Stop).StartTime.ToUniversalTime().Ticks`;
    const args = ["-NoProfile", "-NonInteractive", "-Command", script];
    const ticks = (await runTool("powershell.exe", args, POWERSHELL_LIMITS)).trim();
    return /^\d+$/.test(ticks) ? `win32:${ticks}` : null;
  },
};

export function linuxIdentity(stat: string, bootId: string): string | null {
  // The command name stands in parentheses and may hold some itself.
  const ticks = stat.slice(stat.lastIndexOf(")") + 2).split(/\s+/)[19] ?? "";
  return bootId.trim() && /^\d+$/.test(ticks) ? `linux:${bootId.trim()}:${ticks}` : null;
}
