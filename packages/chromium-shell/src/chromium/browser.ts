import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import type { Protocol } from "devtools-protocol";
import { settings } from "../settings.ts";
import type { Desktop } from "../x11/desktop.ts";
import type { DesktopWindow } from "../x11/desktop-window.ts";
import { type Connection, connect, type Session } from "./connection.ts";
import { browserFlags, prepareProfile } from "./flags.ts";

export type Bounds = Protocol.Browser.Bounds;

export interface WindowRequest {
  title: string;
  background: string;
  bounds: { x?: number; y?: number; width: number; height: number };
}

export interface PageTarget {
  targetId: string;
  session: Session;
  /** The window on the desktop that shows the page. */
  window: DesktopWindow;
  closed: Promise<void>;
  onTitle(listener: (title: string) => void): void;
  onCrash(listener: (crash: Protocol.Target.TargetCrashedEvent) => void): void;
  close(): Promise<unknown>;
  getBounds(): Promise<Bounds>;
  setBounds(bounds: Bounds): Promise<unknown>;
}

export interface Browser {
  connection: Connection;
  /** Opens a window without browser controls and gives its page. */
  open(request: WindowRequest): Promise<PageTarget>;
  /** The address at which other DevTools clients reach this browser. */
  debuggingAddress(): string;
  close(): Promise<void>;
  readonly ended: Promise<void>;
}

const PERMISSIONS = [
  "loopback-network",
  "clipboard-read",
  "clipboard-write",
  "microphone",
  "notifications",
];
const CLOSE_TIMEOUT_MS = 3000;

/** Starts Chromium with its first window, in a profile that no other browser uses. */
export async function startBrowser(
  { desktop, profile, userAgent }: { desktop: Desktop; profile: string; userAgent?: string },
  first: WindowRequest,
): Promise<{ browser: Browser; page: PageTarget }> {
  prepareProfile(profile);
  const marker = nextMarker();
  const child = spawn(
    settings.chromium,
    [
      ...browserFlags(profile),
      "--remote-debugging-pipe",
      ...(settings.control ? ["--remote-debugging-port=0"] : []),
      ...(userAgent === undefined ? [] : [`--user-agent=${userAgent}`]),
      ...windowFlags(first, marker),
    ],
    { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
  );
  const failed = once(child, "error").then(([error]) => {
    throw new Error(`Chromium can't be started: ${error.message}`);
  });
  const ended = new Promise<void>((resolve) => child.once("close", () => resolve()));
  const connection = connect(child.stdio[3] as Writable, child.stdio[4] as Readable);

  const waiting = new Map<string, (targetId: string) => void>();
  connection.on("Target.targetCreated", ({ targetInfo }) => {
    for (const [marker, resolve] of waiting) {
      if (targetInfo.type === "page" && targetInfo.url.includes(marker)) {
        waiting.delete(marker);
        resolve(targetInfo.targetId);
      }
    }
  });
  const attach = async (marker: string): Promise<PageTarget> => {
    const targetId = await new Promise<string>((resolve) => waiting.set(marker, resolve));
    const [{ sessionId }, window, { windowId }] = await Promise.all([
      connection.send("Target.attachToTarget", { targetId, flatten: true }),
      desktop.findWindow(marker),
      connection.send("Browser.getWindowForTarget", { targetId }),
    ]);
    const closed = new Promise<void>((resolve) => {
      connection.on("Target.targetDestroyed", (event) => {
        if (event.targetId === targetId) resolve();
      });
      ended.then(resolve);
    });
    return {
      targetId,
      session: connection.page(sessionId),
      window,
      closed,
      onTitle: (listener) =>
        connection.on("Target.targetInfoChanged", ({ targetInfo }) => {
          const { title, url } = targetInfo;
          // A page without a title goes by its address, which is no title of its own.
          if (targetInfo.targetId !== targetId || isPlaceholder(url) || url.includes(title)) return;
          listener(title);
        }),
      onCrash: (listener) =>
        connection.on("Target.targetCrashed", (crash) => {
          if (crash.targetId === targetId) listener(crash);
        }),
      close: () => connection.send("Target.closeTarget", { targetId }),
      getBounds: async () =>
        (await connection.send("Browser.getWindowBounds", { windowId })).bounds,
      setBounds: (bounds) => connection.send("Browser.setWindowBounds", { windowId, bounds }),
    };
  };

  const page = attach(marker);
  await Promise.race([connection.send("Target.setDiscoverTargets", { discover: true }), failed]);

  // A page of the application asks for nothing that the application doesn't want.
  for (const name of PERMISSIONS) {
    const permission = { permission: { name }, setting: "granted" } as const;
    connection.send("Browser.setPermission", permission).catch(() => {});
  }

  const browser: Browser = {
    connection,
    ended,
    // A second start with the same profile opens its window in the running browser and ends. That
    // window has the size of the first one, so it appears when it has its own.
    open: async (request) => {
      const marker = nextMarker();
      const opened = attach(marker);
      spawn(settings.chromium, [...browserFlags(profile), ...windowFlags(request, marker)], {
        stdio: "ignore",
      });
      const page = await opened;
      page.window.hide(false);
      const { x: left, y: top, width, height } = request.bounds;
      await page.setBounds({ left, top, width, height });
      page.window.show();
      await page.session.send("Page.bringToFront");
      return page;
    },
    debuggingAddress: () => {
      const [port] = readFileSync(join(profile, "DevToolsActivePort"), "utf8").split("\n");
      return `http://127.0.0.1:${port}`;
    },
    close: () => closeBrowser(child, connection),
  };
  return { browser, page: await page };
}

async function closeBrowser(child: ChildProcess, connection: Connection) {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const exit = once(child, "exit");
  connection.send("Browser.close").catch(() => {});
  const timer = setTimeout(() => child.kill("SIGKILL"), CLOSE_TIMEOUT_MS);
  await exit;
  clearTimeout(timer);
}

let markers = 0;
const nextMarker = () => `shell-window-${process.pid}-${++markers}`;

/** Every window opens with a page of the application's colour, which its first own page replaces. */
export const isPlaceholder = (url: string) => /^data:.*shell-window-/.test(url);

function windowFlags({ title, background, bounds }: WindowRequest, marker: string) {
  const page = `<!--${marker}--><title>${title}</title><body style="background:${background}">`;
  const { x, y, width, height } = bounds;
  return [
    `--window-size=${width},${height}`,
    ...(x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`]),
    `--app=data:text/html,${encodeURIComponent(page)}`,
  ];
}
