import { existsSync, mkdirSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { app } from "../app.ts";

/** Services of the browser's maker that nothing else keeps Chromium from calling by itself. */
const SERVICE_HOSTS = [
  "accounts.google.com",
  "clients*.google.com",
  "redirector.gvt1.com",
  "update.googleapis.com",
];

/** Reserved for examples: no such host exists, so no name server is asked for one. */
const EXAMPLE_HOSTS = "*.example";

const DISABLED_FEATURES = [
  "AutofillServerCommunication",
  "DialMediaRouteProvider",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationGuideModelDownloading",
  "OptimizationHints",
  "OptimizationTargetPrediction",
  "SpareRendererForSitePerProcess",
  "Translate",
];

/** An application's window offers nothing of a browser: it keeps no passwords and translates nothing. */
const PREFERENCES = {
  alternate_error_pages: { enabled: false },
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { enable_spellchecking: false },
  credentials_enable_service: false,
  profile: { password_manager_leak_detection: false },
  safebrowsing: { enabled: false },
  search: { suggest_enabled: false },
  signin: { allowed: false, allowed_on_next_startup: false },
  translate: { enabled: false },
};

export function prepareProfile(profile: string) {
  dropLockOfOtherName(profile);
  const file = join(profile, "Default", "Preferences");
  if (existsSync(file)) return;
  mkdirSync(join(profile, "Default"), { recursive: true });
  writeFileSync(file, JSON.stringify(PREFERENCES));
}

/**
 * A browser that was killed leaves its lock behind. Once the computer has another name, Chromium takes
 * that for another computer's and doesn't start.
 */
function dropLockOfOtherName(profile: string) {
  const lock = join(profile, "SingletonLock");
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {
    // There is none.
  }
}

export const browserFlags = (profile: string) => [
  `--user-data-dir=${profile}`,
  // Chromium's sandbox refuses to run as root.
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  "--ozone-platform=x11",
  // So the desktop shows the application's icon, apart from an open browser's windows.
  `--class=${app.getName()}`,
  "--password-store=basic",

  // No questions and no bubbles of a browser.
  "--test-type",
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  "--disable-hang-monitor",
  // No address at the window's foot under the pointer, no find bar and no pages of the browser itself.
  "--force-app-mode",

  // No calls to anybody that the application doesn't make itself.
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-domain-reliability",
  "--disable-extensions",
  "--disable-component-extensions-with-background-pages",
  "--disable-sync",
  `--disable-features=${DISABLED_FEATURES.join()}`,
  `--host-resolver-rules=${[...SERVICE_HOSTS, EXAMPLE_HOSTS].map((host) => `MAP ${host} ~NOTFOUND`).join()}`,

  // As in Electron, a page counts as the application's and not as a visited one.
  "--allow-file-access-from-files",
  "--autoplay-policy=no-user-gesture-required",
  "--disable-back-forward-cache",
  // The DevTools pipe would make `navigator.webdriver` true, and libraries take the user for a robot.
  "--disable-blink-features=AutomationControlled",
  "--disable-backgrounding-occluded-windows",

  // Writes what a page stores within a second, not within a minute: a browser that ends too slowly is killed.
  "--enable-aggressive-domstorage-flushing",
];
