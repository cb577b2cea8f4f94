import { rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, onTestFinished } from "vitest";
import { createSettingsStore } from "../../src/main/settings/settings-store.ts";
import {
  AFTER_SETUP,
  type AppOptions,
  describeIfTestFails,
  type RunningApp,
  startApp,
} from "./app.ts";
import { startTestCloud } from "./cloud.ts";
import { emptyHq } from "./hq-processes.ts";
import { startFor } from "./ownership.ts";
import { endWithWorker } from "./worker.ts";

/**
 * One application for the tests of a file that need no start of their own. Each finds it as
 * `beginAnew` leaves it. A failed test leaves none.
 */
export function shared<App extends RunningApp>(
  start: () => Promise<App>,
  beginAnew: (app: App) => Promise<void>,
  whenOver: (end: () => Promise<void>) => void = afterAll,
): () => Promise<App> {
  const ends: (() => unknown)[] = [];
  let running: App | undefined;
  const end = async () => {
    running = undefined;
    while (ends.length > 0) await ends.pop()?.();
  };
  whenOver(end);

  return async () => {
    onTestFinished(async ({ task }) => {
      if (task.result?.state === "fail") await end();
    });
    if (running) {
      describeIfTestFails(running);
      await beginAnew(running);
    } else {
      running = await startFor(ends, start);
    }
    return withOwnRecord(running);
  };
}

/**
 * One for all files that a worker runs, with hosted services of its own. Each test finds it as if it
 * had just been set up, with a new HQ.
 */
export const sharedApp = shared(
  () => startWithCloud({ settings: AFTER_SETUP }),
  withNewHq,
  endWithWorker,
);

export async function startWithCloud({ env, ...options }: AppOptions) {
  const cloud = await startTestCloud();
  const app = await startApp({ ...options, env: { ...cloud.applicationEnv, ...env } });
  return { ...app, cloud };
}

/** Enough where no HQ runs yet. */
export const reloaded = async ({ page }: RunningApp): Promise<void> => void (await page.reload());

async function withNewHq(app: RunningApp): Promise<void> {
  const { page, control, home } = app;
  // Before the new HQ is known: the application writes its id there too.
  await createSettingsStore(home.data).set({
    closeSheetSeen: undefined,
    companionWindowPos: undefined,
    defaultModel: undefined,
    defaultFallbackModels: undefined,
  });
  await emptyHq(app);
  rmSync(join(home.data, "drafts.json"), { force: true });

  await control.clickTrayItem("Open orvanta Desktop");
  if (page.viewportSize()) await page.setViewportSize({ width: 1200, height: 800 });
  await page.mouse.move(0, 0);
  await page.evaluate(() => {
    localStorage.clear();
    location.hash = "";
  });
  await page.reload();
  // It is told to each frame of the page, and a drawing's frame may go with its chat in that moment.
  await page.emulateMedia({ reducedMotion: null });
}

/** Without what the tests before have opened outside of the application. */
async function withOwnRecord<App extends RunningApp>(app: App): Promise<App> {
  const { control } = app;
  const before = (await control.opened()).length;
  const opened = async () => (await control.opened()).slice(before);
  return { ...app, control: Object.assign(Object.create(control), { opened }) };
}
