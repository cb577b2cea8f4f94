import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Unlocks the keychain, tells the address of its bus, and lasts until its input ends. */
const SESSION = `
  echo | gnome-keyring-daemon --unlock --components=secrets >/dev/null || exit
  # The keychain joins the bus a little after its command has ended. Someone who asks for it before
  # would make the bus start another one, which is locked.
  until dbus-send --session --print-reply --dest=org.freedesktop.DBus / \
    org.freedesktop.DBus.NameHasOwner string:org.freedesktop.secrets | grep -q true
  do sleep 0.05; done
  echo "$DBUS_SESSION_BUS_ADDRESS"
  exec cat`;

interface KeyringOptions {
  /** Where its secrets stay; without it they go with the session. */
  readonly folder?: string;
  /** Ctrl+C doesn't reach it, so that its programs can still end in order. */
  readonly detached?: boolean;
}

/**
 * Gives this process and its children a session bus and a keychain of their own, apart from those of
 * the desktop; the answer ends them.
 */
export async function startKeyringSession({
  folder,
  detached = false,
}: KeyringOptions = {}): Promise<() => Promise<void>> {
  if (process.platform !== "linux") return async () => {};
  const before = process.env.DBUS_SESSION_BUS_ADDRESS;
  const home = await mkdtemp(join(tmpdir(), "orvanta-keyring-"));
  const secrets = folder ?? home;
  await mkdir(secrets, { recursive: true, mode: 0o700 });
  const session = spawn("dbus-run-session", ["--", "sh", "-c", SESSION], {
    env: { ...process.env, HOME: home, XDG_RUNTIME_DIR: home, XDG_DATA_HOME: secrets },
    detached,
    stdio: ["pipe", "pipe", "ignore"],
  });
  const exit = once(session, "exit");
  const [address] = await Promise.race([
    once(session.stdout, "data"),
    exit.then(() => {
      throw new Error("The keychain did not start.");
    }),
  ]);
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim();
  return async () => {
    if (before === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
    else process.env.DBUS_SESSION_BUS_ADDRESS = before;
    session.stdin.end();
    await exit;
    await rm(home, { recursive: true, force: true });
  };
}
