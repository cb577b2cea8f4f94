import { join } from "node:path";
import { app, beforeExit, chosenUserAgent } from "./app.ts";
import {
  type Browser,
  type PageTarget,
  startBrowser,
  type WindowRequest,
} from "./chromium/browser.ts";
import { findDesktop } from "./desktop.ts";

/**
 * The one Chromium of this application. It lives as long as it has a window: Chromium ends by itself
 * with its last one, and the next window starts it again.
 */
let browser: Promise<Browser> | undefined;
let ended = Promise.resolve();
let pages = 0;

export async function openPage(request: WindowRequest): Promise<PageTarget> {
  pages += 1;
  const page = await (browser ? (await browser).open(request) : start(request));
  page.closed.then(() => {
    pages -= 1;
    if (pages === 0) browser = undefined;
  });
  return page;
}

async function start(request: WindowRequest) {
  const profile = join(app.getPath("sessionData"), "Chromium");
  const starting = ended.then(async () =>
    startBrowser({ desktop: await findDesktop(), profile, userAgent: chosenUserAgent() }, request),
  );
  browser = starting.then(({ browser }) => browser);
  ended = browser.then(
    ({ ended }) => ended,
    () => {},
  );
  return (await starting).page;
}

export const runningBrowser = () => browser;

beforeExit(async () => {
  await (await browser)?.close();
  await ended;
});
