/*
 * Reads single values from a bundle's Info.plist through macOS's plutil; a missing key, a blank
 * value, a failure or a run over two seconds all give null.
 */
import { execFileSync } from "node:child_process";

/** The data home that a macOS bundle sets for itself. */
export const readBundleHome = (infoPlist: string): string | null =>
  readValue(infoPlist, "LSEnvironment.ORVANTA_HOME");

export const readBundleName = (infoPlist: string): string | null =>
  readValue(infoPlist, "CFBundleName");

function readValue(infoPlist: string, key: string): string | null {
  try {
    const value = execFileSync("plutil", ["-extract", key, "raw", "-o", "-", infoPlist], {
      stdio: ["ignore", "pipe", "ignore"],
      timeout: 2000,
      encoding: "utf8",
    });
    return value.trim() || null;
  } catch {
    return null;
  }
}
