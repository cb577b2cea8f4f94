import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { app } from "electron";
import type { BuildChannel } from "../../shared/app.ts";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";

/** The data home that a macOS bundle sets for itself. */
export const readBundleHome = (): string | null => readBundle("LSEnvironment.ORVANTA_HOME");

export function buildChannel(): BuildChannel {
  if (!app.isPackaged) return "dev";
  if (RENDERER_CHANNEL.channel === "qa") return "qa";
  // A staging build says in its name what it is.
  return /\bstaging\b/i.test(readBundle("CFBundleName") ?? "") ? "staging" : "production";
}

/** Only a packaged application on macOS has a bundle that says more about it. */
function readBundle(key: string): string | null {
  if (!app.isPackaged || process.platform !== "darwin") return null;
  const infoPlist = join(process.resourcesPath, "../Info.plist");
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
