import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export interface VirtualDisplay {
  /** Leads programs to the screen, and lets them in. */
  readonly env: { readonly DISPLAY: string; readonly XAUTHORITY: string };
  stop(): void;
}

/**
 * The server of a screen. It would start over whenever its last program leaves, and turn away one
 * that comes just then. It lasts until its input ends, and so no longer than its parent process.
 */
const SERVER = `
  exec 3<&0
  { cat <&3; kill $$; rm -r "$0"; } >/dev/null 2>&1 &
  exec Xvfb -auth "$0/keys" -displayfd 1 -screen 0 "$1x24" -nolisten tcp -noreset`;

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
  const server = spawn("sh", ["-c", SERVER, folder, size], {
    detached,
    stdio: ["pipe", "pipe", "ignore"],
  });
  const [answer] = await Promise.race([
    once(server.stdout, "data"),
    once(server, "exit").then(() => {
      throw new Error("The virtual display did not start.");
    }),
  ]);
  return {
    env: { DISPLAY: `:${String(answer).trim()}`, XAUTHORITY: keys },
    stop: () => server.stdin.end(),
  };
}

/** One entry of an Xauthority file, for whatever number the server picks. */
function screenKey(): Buffer {
  const anyAddress = Buffer.from([0xff, 0xff]);
  const fields = ["", "", "MIT-MAGIC-COOKIE-1", randomBytes(16)].map((field) => Buffer.from(field));
  const sized = (field: Buffer) => [Buffer.from([0, field.length]), field];
  return Buffer.concat([anyAddress, ...fields.flatMap(sized)]);
}
