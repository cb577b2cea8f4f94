import { spawn } from "node:child_process";
import { once } from "node:events";
import { rmSync } from "node:fs";
import type { Readable, Writable } from "node:stream";
import { browserEnvironment } from "../languages.ts";
import { isPermitted } from "../session.ts";
import { settings } from "../settings.ts";
import type { Desktop } from "../x11/desktop.ts";
import { connect } from "./connection.ts";
import { browserFlags, prepareProfile } from "./flags.ts";
import { awaitPages, createPlaceholder, type PageTarget } from "./pages.ts";

export interface WindowRequest {
  title: string;
  background: string;
  show: boolean;
  bounds: { x?: number; y?: number; width: number; height: number };
}

export interface Browser {
  /** Opens a window without browser controls and gives its page, unless the browser ends before. */
  open(request: WindowRequest): Promise<PageTarget | undefined>;
  /** The address at which other DevTools clients reach this browser. */
  devtools(): Promise<string>;
  close(): Promise<void>;
  readonly ended: Promise<void>;
}

interface BrowserOptions {
  desktop: Desktop;
  /** A folder that no other browser uses. */
  profile: string;
  userAgent: string | undefined;
  /** Lets one read why it doesn't start, among much else that it says. */
  aloud?: boolean;
}

/** Chromium's permissions by Electron's names for them. */
const PERMISSIONS = {
  "loopback-network": ["loopback-network"],
  "clipboard-read": ["clipboard-read"],
  "clipboard-sanitized-write": ["clipboard-write"],
  media: ["microphone", "camera"],
  notifications: ["notifications"],
  geolocation: ["geolocation"],
} as const;
const CLOSE_TIMEOUT_MS = 3000;

/** Starts Chromium with its first window. */
export async function startBrowser(
  { desktop, profile, userAgent, aloud }: BrowserOptions,
  first: WindowRequest,
): Promise<{ browser: Browser; page: PageTarget }> {
  prepareProfile(profile);
  const placeholder = createPlaceholder(first, profile);
  const child = spawn(
    settings.chromium,
    [
      ...browserFlags(profile),
      "--remote-debugging-pipe",
      ...(userAgent === undefined ? [] : [`--user-agent=${userAgent}`]),
      ...windowFlags(first, placeholder.address),
    ],
    {
      stdio: ["ignore", "ignore", aloud ? "inherit" : "ignore", "pipe", "pipe"],
      env: browserEnvironment(),
    },
  );
  const failed = once(child, "error").then(([error]) => {
    throw new Error(`Chromium can't be started: ${error.message}`);
  });
  const ended = new Promise<void>((resolve) => child.once("close", () => resolve()));
  const connection = connect(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const awaitPage = awaitPages(connection, desktop, ended);
  const page = awaitPage(placeholder);
  // Told below, unless the browser has ended before.
  page.catch(() => rmSync(placeholder.file, { force: true }));
  const answered = connection.send("Target.setDiscoverTargets", { discover: true }).catch(() => {
    throw new Error("Chromium ends as soon as it is started.");
  });
  await Promise.race([answered, failed]);

  for (const [permission, names] of Object.entries(PERMISSIONS)) {
    const setting = isPermitted(permission as keyof typeof PERMISSIONS) ? "granted" : "denied";
    for (const name of names) {
      connection.send("Browser.setPermission", { permission: { name }, setting }).catch(() => {});
    }
  }

  let door: Promise<string> | undefined;
  const browser: Browser = {
    ended,
    // A second start with the same profile opens its window in the running browser and ends. That
    // window has the size of the first one, so it appears when it has its own.
    async open(request) {
      const { bounds } = request;
      const placeholder = createPlaceholder({ ...request, show: false }, profile);
      const opened = awaitPage(placeholder);
      const flags = [...browserFlags(profile), ...windowFlags(request, placeholder.address)];
      const opener = spawn(settings.chromium, flags, {
        stdio: "ignore",
        env: browserEnvironment(),
      });
      // One that finds no browser becomes one itself, and would keep the profile from the next start.
      ended.then(() => opener.kill("SIGKILL"));
      const page = await Promise.race([opened, ended]);
      if (!page) return undefined;
      const { x: left, y: top, width, height } = bounds;
      await page.setBounds({ left, top, width, height });
      if (!request.show) return page;
      page.window.show();
      page.window.focus();
      // The window may be closed at once, so nothing waits for this answer.
      page.session.send("Page.bringToFront").catch(() => {});
      return page;
    },
    devtools() {
      // Hardly anybody asks for it, and what it loads would hold up each start.
      door ??= import("./devtools-door.ts").then(({ openDevToolsDoor }) =>
        openDevToolsDoor(connection),
      );
      return door;
    },
    async close() {
      connection.send("Browser.close").catch(() => {});
      const timer = setTimeout(() => child.kill("SIGKILL"), CLOSE_TIMEOUT_MS);
      await ended;
      clearTimeout(timer);
    },
  };
  return { browser, page: await page };
}

const windowFlags = ({ bounds: { x, y, width, height } }: WindowRequest, address: string) => [
  `--window-size=${width},${height}`,
  ...(x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`]),
  `--app=${address}`,
];
