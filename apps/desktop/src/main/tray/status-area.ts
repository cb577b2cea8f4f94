import { execFileSync } from "node:child_process";

const QUESTION = ["--print-reply=literal", "--dest=org.freedesktop.DBus", "/"];
const TIMEOUT_MS = 1000;

/**
 * Whether the desktop shows tray icons now. GNOME alone shows none, and a window that is hidden there
 * could never be brought back.
 */
export function hasStatusArea(): boolean {
  if (process.platform !== "linux") return true;
  // Without an address the tool would start a bus of its own.
  const bus = process.env.DBUS_SESSION_BUS_ADDRESS;
  if (!bus) return false;
  const owner = ["org.freedesktop.DBus.NameHasOwner", "string:org.kde.StatusNotifierWatcher"];
  try {
    return execFileSync("dbus-send", [`--bus=${bus}`, ...QUESTION, ...owner], {
      timeout: TIMEOUT_MS,
      stdio: ["ignore", "pipe", "ignore"],
    }).includes("true");
  } catch {
    return false;
  }
}
