import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";

export interface VirtualDisplay {
  /** The value for `DISPLAY`. */
  readonly name: string;
  stop(): void;
}

/**
 * A screen in memory; the server picks a free number itself. A detached one doesn't hear Ctrl+C, so
 * that its programs can still end in order.
 */
export async function startVirtualDisplay(
  size = "1440x900",
  { detached = false } = {},
): Promise<VirtualDisplay> {
  // It would start over whenever its last program leaves, and turn away one that comes just then.
  const server = spawn(
    "Xvfb",
    ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp", "-noreset"],
    { detached, stdio: ["ignore", "ignore", "ignore", "pipe"] },
  );
  const numbers = server.stdio[3] as Readable;
  const [answer] = await Promise.race([
    once(numbers, "data"),
    once(server, "exit").then(() => {
      throw new Error("The virtual display did not start.");
    }),
  ]);
  return { name: `:${String(answer).trim()}`, stop: () => server.kill() };
}
