import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { Protocol } from "devtools-protocol";
import type { Desktop } from "../x11/desktop.ts";
import type { DesktopWindow } from "../x11/desktop-window.ts";
import type { WindowRequest } from "./browser.ts";
import type { Connection, Session } from "./connection.ts";

export type Bounds = Protocol.Browser.Bounds;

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

export interface Placeholder {
  marker: string;
  file: string;
  address: string;
  background: string;
  show: boolean;
}

let placeholders = 0;

/**
 * Every window opens with a page of the application's colour, by which it is found. It is a file, as
 * the application's pages are: Chromium shows them in the process that it has started for this one.
 */
export function createPlaceholder(
  { title, background, show }: WindowRequest,
  folder: string,
): Placeholder {
  placeholders += 1;
  const marker = `shell-window-${process.pid}-${placeholders}`;
  const text = title.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const file = join(folder, `${marker}.html`);
  const colour = `<body style="background:${background}">`;
  try {
    writeFileSync(file, `<!doctype html><meta charset="utf-8"><title>${text}</title>${colour}`);
  } catch {
    // On a full disk the file stays empty, which does as well.
  }
  return { marker, file, background, show, address: pathToFileURL(file).href };
}

export const isPlaceholder = (url: string) => /^file:.*\/shell-window-[\d-]+\.html$/.test(url);

/** Gives the page of each placeholder once the browser shows it. */
export function awaitPages(connection: Connection, desktop: Desktop, ended: Promise<void>) {
  const waiting = new Map<string, (targetId: string) => void>();
  connection.on("Target.targetCreated", ({ targetInfo }) => {
    for (const [marker, resolve] of waiting) {
      if (targetInfo.type === "page" && targetInfo.url.includes(marker)) {
        waiting.delete(marker);
        resolve(targetInfo.targetId);
      }
    }
  });

  /** Until its page is drawn the window has the application's colour, if it is to be seen at all. */
  const findWindow = async ({ marker, background, show }: Placeholder, closed: Promise<void>) => {
    const window = await desktop.findWindow(marker, closed);
    if (/^#[\da-f]{6}$/i.test(background))
      window.setBackground(Number.parseInt(background.slice(1), 16));
    if (!show) window.hide(false);
    return window;
  };

  return async (placeholder: Placeholder): Promise<PageTarget> => {
    const { marker, file } = placeholder;
    const { promise: closed, resolve: close } = Promise.withResolvers<void>();
    ended.then(close);
    const found = findWindow(placeholder, closed);
    const created = new Promise<string>((resolve) => {
      waiting.set(marker, (targetId) => {
        // Its user may close it before anything else is known of it.
        connection.on("Target.targetDestroyed", (event) => {
          if (event.targetId === targetId) close();
        });
        resolve(targetId);
      });
    });
    // A browser that ends at once creates no page. It is started anew.
    const targetId = await Promise.race([created, found.then(() => created)]);
    const [{ sessionId }, { windowId }, window] = await Promise.all([
      connection.send("Target.attachToTarget", { targetId, flatten: true }),
      connection.send("Browser.getWindowForTarget", { targetId }),
      found,
    ]);
    const session = connection.page(sessionId);
    await placeholderLoaded(session, marker, closed);
    rmSync(file, { force: true });
    return {
      targetId,
      session,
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
}

/**
 * A navigation that overtakes the placeholder's makes Chromium drop the first events of the new
 * document, and with them its preload script's first word: such a page would never get an answer.
 */
async function placeholderLoaded(page: Session, marker: string, closed: Promise<void>) {
  const expression = `location.href.includes("${marker}") && document.readyState === "complete"`;
  const isLoaded = () =>
    page.send("Runtime.evaluate", { expression }).then(
      ({ result }) => result.value === true,
      // Its document was replaced under the question.
      () => false,
    );
  let isClosed = false;
  closed.then(() => {
    isClosed = true;
  });
  // Chromium leaves open what a page was asked that has been closed.
  while (!isClosed && !(await Promise.race([isLoaded(), closed]))) await sleep(2);
}
