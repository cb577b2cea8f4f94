import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { app, beforeExit, chosenUserAgent } from "./app.ts";
import { type Browser, startBrowser, type WindowRequest } from "./chromium/browser.ts";
import type { PageTarget } from "./chromium/pages.ts";
import { findDesktop } from "./desktop.ts";

const START_ATTEMPTS = 20;
const PAUSE_MS = 250;

/** The one Chromium of this application. It ends with its last window; the next one starts it again. */
let browser: Promise<Browser> | undefined;

export const runningBrowser = () => browser;

export async function openPage(request: WindowRequest): Promise<PageTarget> {
  if (!browser) return startWith(request);
  const { open } = await browser;
  // It may be ending just now.
  return (await open(request)) ?? openPage(request);
}

async function startWith(request: WindowRequest) {
  const starting = startPatiently(request);
  browser = starting.then(({ browser }) => browser);
  browser.then(({ ended }) =>
    ended.then(() => {
      browser = undefined;
    }),
  );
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
  return startBrowser({ ...options, aloud: true }, request);
}

beforeExit(async () => (await browser)?.close());
