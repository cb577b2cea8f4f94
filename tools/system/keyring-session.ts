/**
 * A machine without a desktop has no session bus and no keychain. The command that this answers
 * runs another one inside a session of its own that has both; the session ends with it.
 */
export function withKeyringSession(command: string, args: readonly string[]): [string, string[]] {
  const unlockThenRun =
    'echo | gnome-keyring-daemon --unlock --components=secrets >/dev/null && exec "$0" "$@" 2>&3 3>&-';
  // The bus tells of its own business on the error stream; the command keeps the real one.
  const quietBus = 'exec dbus-run-session -- sh -c "$0" "$@" 3>&2 2>/dev/null';
  return ["sh", ["-c", quietBus, unlockThenRun, command, ...args]];
}
