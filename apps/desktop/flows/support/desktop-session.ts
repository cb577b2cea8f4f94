import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startVirtualDisplay } from "../../../../tools/system/display.ts";
import { withKeyringSession } from "../../../../tools/system/keyring-session.ts";

/** Gives the flows a screen and a keychain where the machine has none. Runs once, before them all. */
export default async function setUp(): Promise<() => Promise<void>> {
  const stops: (() => unknown)[] = [];
  if (!process.env.DISPLAY) {
    const display = await startVirtualDisplay("1600x1000");
    process.env.DISPLAY = display.name;
    stops.push(display.stop);
  }
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) stops.push(await startKeychain());
  return async () => {
    for (const stop of stops) await stop();
  };
}

/** The session lasts until the input of its command ends. */
async function startKeychain(): Promise<() => Promise<void>> {
  const home = await mkdtemp(join(tmpdir(), "orvanta-keychain-"));
  const [command, args] = withKeyringSession("sh", [
    "-c",
    'echo "$DBUS_SESSION_BUS_ADDRESS"; exec cat',
  ]);
  const session = spawn(command, args, {
    env: { ...process.env, HOME: home },
    stdio: ["pipe", "pipe", "ignore"],
  });
  const [address] = await once(session.stdout, "data");
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim();
  return async () => {
    session.stdin.end();
    await once(session, "exit");
    await rm(home, { recursive: true, force: true });
  };
}
