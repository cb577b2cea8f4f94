import { expect, test } from "vitest";
import type { AppOptions } from "./app.ts";
import { playTrial } from "./hq-trial.ts";
import { inspect } from "./inspection.ts";
import { sharedApp, startWithCloud } from "./shared.ts";
import type { Places, Walker } from "./walk-steps.ts";

/** Known and kept: this button reads "Retry", and is named like all others that refresh the models. */
const ACCEPTED = /^label-content-name-mismatch: <button [^>]*aria-label="Refresh models"/;

/** A test that goes from place to place. Together the walks see every screen, tab and dialog. */
export function walk(
  name: string,
  begin: () => Promise<{ readonly app: Walker; readonly places: Places }>,
): void {
  test(`${name}: every place is accessible and fits the smallest window`, async () => {
    const { app, places } = await begin();
    for (const [place, way] of Object.entries(places)) {
      try {
        for (const step of way) await step(app);
        const windows = app.page.context().pages();
        const faults = (await Promise.all(windows.map(inspect))).flat();
        const unknown = faults.filter((fault) => !ACCEPTED.test(fault));
        expect.soft(unknown, place).toEqual([]);
      } catch (cause) {
        throw new Error(`The walk did not reach "${place}"`, { cause });
      }
    }
  });
}

/** The shared application at its smallest size. */
export const openWalker = async (): Promise<Walker> => asWalker(await sharedApp());

/** The same in an application of its own. */
export const startWalker = async (options: AppOptions): Promise<Walker> =>
  asWalker(await startWithCloud(options));

async function asWalker(app: Walker): Promise<Walker> {
  playTrial(app.home.data, { speed: 20 });
  await app.page.setViewportSize({ width: 800, height: 600 });
  return app;
}
