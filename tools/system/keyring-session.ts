/**
 * A machine without a desktop has no session bus and no keychain. The command that this answers
 * runs another one inside a session of its own that has both; the session ends with it.
 */
export function withKeyringSession(command: string, args: readonly string[]): [string, string[]] {
  const unlockThenRun =
    'echo | gnome-keyring-daemon --unlock --components=secrets >/dev/null && exec "$0" "$@"';
  return ["dbus-run-session", ["--", "sh", "-c", unlockThenRun, command, ...args]];
}
