import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";

export interface VirtualDisplay {
  /** Leads programs to the screen, and lets them in. */
  readonly env: { readonly DISPLAY: string; readonly XAUTHORITY: string };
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
  // Without a key every account of the computer could look at it and type.
  const folder = mkdtempSync(join(tmpdir(), "orvanta-display-"));
  const keys = join(folder, "keys");
  writeFileSync(keys, screenKey(), { mode: 0o600 });
  const removeKeys = () => rmSync(folder, { recursive: true, force: true });
  // It would start over whenever its last program leaves, and turn away one that comes just then.
  const server = spawn(
    "Xvfb",
    ["-auth", keys, ...`-displayfd 3 -screen 0 ${size}x24 -nolisten tcp -noreset`.split(" ")],
    { detached, stdio: ["ignore", "ignore", "ignore", "pipe"] },
  );
  const numbers = server.stdio[3] as Readable;
  const [answer] = await Promise.race([
    once(numbers, "data"),
    once(server, "exit").then(() => {
      removeKeys();
      throw new Error("The virtual display did not start.");
    }),
  ]);
  return {
    env: { DISPLAY: `:${String(answer).trim()}`, XAUTHORITY: keys },
    stop() {
      server.kill();
      removeKeys();
    },
  };
}

/** One entry of an Xauthority file, for whatever number the server picks. */
function screenKey(): Buffer {
  const anyAddress = Buffer.from([0xff, 0xff]);
  const fields = ["", "", "MIT-MAGIC-COOKIE-1", randomBytes(16)].map((field) => Buffer.from(field));
  const sized = (field: Buffer) => [Buffer.from([0, field.length]), field];
  return Buffer.concat([anyAddress, ...fields.flatMap(sized)]);
}
