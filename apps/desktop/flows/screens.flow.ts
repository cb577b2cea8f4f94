import { expect, test, vi } from "vitest";
import { inspect } from "./support/inspection.ts";
import { WALKS } from "./support/walks.ts";

// A walk inspects some twenty places.
vi.setConfig({ testTimeout: 180_000 });

/** Known and kept: this button reads "Retry", and is named like all others that refresh the models. */
const ACCEPTED = /^label-content-name-mismatch: <button [^>]*aria-label="Refresh models"/;

test.each(Object.entries(WALKS))(
  "%s: every place is accessible and fits the smallest window",
  async (_, begin) => {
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
  },
);
