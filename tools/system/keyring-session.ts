import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * A machine without a desktop has no session bus and no keychain. The command that this answers
 * runs another one inside a session of its own that has both; the session ends with it.
 */
export function withKeyringSession(command: string, args: readonly string[]): [string, string[]] {
  // The keychain joins the bus a little after its command has ended. Someone who asks for it before
  // would make the bus start another one, which is locked.
  const hasJoined =
    "dbus-send --session --print-reply --dest=org.freedesktop.DBus / " +
    "org.freedesktop.DBus.NameHasOwner string:org.freedesktop.secrets | grep -q true";
  const unlockThenRun =
    "echo | gnome-keyring-daemon --unlock --components=secrets >/dev/null && " +
    `until ${hasJoined}; do sleep 0.05; done; exec "$0" "$@" 2>&3 3>&-`;
  // The bus tells of its own business on the error stream; the command keeps the real one.
  const quietBus = 'exec dbus-run-session -- sh -c "$0" "$@" 3>&2 2>/dev/null';
  return ["sh", ["-c", quietBus, unlockThenRun, command, ...args]];
}

/**
 * Gives this process and its children a keychain of their own; the answer ends it. Two sessions that
 * keep their secrets in one home folder overwrite each other's, so it gets a new one, too.
 */
export async function startKeyringSession(): Promise<() => Promise<void>> {
  if (process.platform !== "linux") return async () => {};
  const home = await mkdtemp(join(tmpdir(), "orvanta-keyring-"));
  const [command, args] = withKeyringSession("sh", [
    "-c",
    'echo "$DBUS_SESSION_BUS_ADDRESS"; exec cat',
  ]);
  const session = spawn(command, args, {
    // Nothing else, or a keychain that runs already would answer in its place.
    env: { PATH: process.env.PATH, HOME: home },
    stdio: ["pipe", "pipe", "ignore"],
  });
  const ended = once(session, "exit");
  const [address] = await Promise.race([
    once(session.stdout, "data"),
    ended.then(() => {
      throw new Error("The keychain did not start. It needs the packages dbus and gnome-keyring.");
    }),
  ]);
  const { DBUS_SESSION_BUS_ADDRESS: before } = process.env;
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim();
  return async () => {
    if (before === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
    else process.env.DBUS_SESSION_BUS_ADDRESS = before;
    // The session lasts until the input of its command ends.
    session.stdin.end();
    await ended;
    await rm(home, { recursive: true, force: true });
  };
}
