import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { delimiter, join } from "node:path";
import { capture, step } from "../lib/commands.ts";

/** A program of the system, the names it goes by, and the Debian package that brings it. */
interface SystemProgram {
  readonly programs: readonly string[];
  readonly package: string;
  /** What to do on Ubuntu, where no package brings it. */
  readonly onUbuntu?: string;
}

export const chromium: SystemProgram = {
  programs: ["chromium", "chromium-browser", "google-chrome"],
  package: "chromium",
  onUbuntu:
    "Ubuntu's Chromium is a snap, which can't write where the application keeps its data. " +
    "Install Google Chrome from https://www.google.com/chrome/, then try again.",
};
export const virtualDisplay: SystemProgram = { programs: ["Xvfb"], package: "xvfb" };
export const sessionBus: SystemProgram = { programs: ["dbus-run-session"], package: "dbus" };
export const keyring: SystemProgram = {
  programs: ["gnome-keyring-daemon"],
  package: "gnome-keyring",
};

export function findProgram(names: readonly string[]): string | undefined {
  const folders = (process.env.PATH ?? "").split(delimiter);
  return names
    .flatMap((name) => folders.map((folder) => join(folder, name)))
    .find((path) => {
      try {
        accessSync(path, constants.X_OK);
        return !isSnap(path);
      } catch {
        return false;
      }
    });
}

/** It sees only a part of the home. Ubuntu has some programs only so, or a script that starts the snap. */
const isSnap = (path: string): boolean =>
  realpathSync(path).endsWith("/snap") ||
  (statSync(path).size < 10_000 && readFileSync(path, "utf8").includes("/snap/bin/"));

const isUbuntu = () => /^ID="?ubuntu/m.test(readFileSync("/etc/os-release", "utf8"));

/** Installs what is missing when this user may, otherwise says what to type. */
export async function ensureSystemPrograms(needed: readonly SystemProgram[]): Promise<void> {
  await installMissing(needed);
  // The Chromium layer itself looks for the first of its names only.
  const browser = findProgram(chromium.programs);
  if (browser) process.env.CHROMIUM_SHELL_CHROMIUM ||= browser;
}

const hasPackages = () => findProgram(["apt-get"]) !== undefined;
const mayInstall = () => process.getuid?.() === 0 && hasPackages();

/** Whether a program is here, or would be installed without a question. */
export const canHave = ({ programs, onUbuntu }: SystemProgram) =>
  findProgram(programs) !== undefined || (mayInstall() && !(onUbuntu && isUbuntu()));

async function installMissing(needed: readonly SystemProgram[]): Promise<void> {
  const absent = needed.filter((each) => !findProgram(each.programs));
  if (absent.length === 0) return;
  const missing = absent.map((each) => each.package);

  if (!hasPackages()) {
    const programs = absent.map((each) => each.programs[0]).join(", ");
    throw new Error(`These programs are missing: ${programs}. Install them, then try again.`);
  }
  const { onUbuntu } = absent.find((each) => each.onUbuntu) ?? {};
  if (onUbuntu && isUbuntu()) throw new Error(onUbuntu);
  if (!mayInstall()) {
    throw new Error(
      `These system packages are missing: ${missing.join(", ")}. Install them, then try again:\n\n` +
        `  sudo apt-get install ${missing.join(" ")}\n`,
    );
  }
  console.log(`Installing ${missing.join(", ")} (a minute or two)…`);
  await step(`Installed the system packages ${missing.join(", ")}`, async () => {
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    // A fresh system has no list of packages yet, and an old list an outdated browser.
    await capture("apt-get", ["update"], { env });
    const install = ["install", "-y", "--no-install-recommends", ...missing];
    const { code, output } = await capture("apt-get", install, { env });
    if (code !== 0) throw new Error(`apt-get could not install them.\n${output}`);
  });
}

/** What it takes to run the application in a desktop of its own. */
export const FOR_FLOWS = [chromium, virtualDisplay, sessionBus, keyring];

if (import.meta.main) await ensureSystemPrograms(FOR_FLOWS);
