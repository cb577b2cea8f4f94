import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { app, beforeExit, chosenUserAgent } from "./app.ts";
import { type Browser, startBrowser, type WindowRequest } from "./chromium/browser.ts";
import type { PageTarget } from "./chromium/pages.ts";
import { findDesktop } from "./desktop.ts";

const START_ATTEMPTS = 20;
const PAUSE_MS = 250;

/**
 * The one Chromium of this application. It lives as long as it has a window: Chromium ends by itself
 * with its last one, and the next window starts it again.
 */
let browser: Promise<Browser> | undefined;
let ended = Promise.resolve();
let pages = 0;

export async function openPage(request: WindowRequest): Promise<PageTarget> {
  pages += 1;
  const page = await (browser ? (await browser).open(request) : startWith(request));
  page.closed.then(() => {
    pages -= 1;
    if (pages === 0) browser = undefined;
  });
  return page;
}

export const runningBrowser = () => browser;

async function startWith(request: WindowRequest) {
  const starting = ended.then(() => startPatiently(request));
  browser = starting.then(({ browser }) => browser);
  ended = browser.then(({ ended }) => ended);
  // Without a browser the application can show nothing, not even why.
  starting.catch((error: Error) => {
    console.error(error.message);
    process.exit(1);
  });
  return (await starting).page;
}

/** The browser of a killed application may still be ending; a new one then gives way to it. */
async function startPatiently(request: WindowRequest) {
  const profile = join(app.getPath("sessionData"), "Chromium");
  const options = { desktop: await findDesktop(), profile, userAgent: chosenUserAgent() };
  for (let attempt = 1; attempt < START_ATTEMPTS; attempt += 1) {
    try {
      return await startBrowser(options, request);
    } catch {
      await sleep(PAUSE_MS);
    }
  }
  return startBrowser(options, request);
}

beforeExit(async () => {
  await (await browser)?.close();
  await ended;
});
