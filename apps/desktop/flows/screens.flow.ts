import { expect, test, vi } from "vitest";
import { inspect } from "./support/inspection.ts";
import { startWalk, WALKS } from "./support/places.ts";

// A walk inspects some twenty places.
vi.setConfig({ testTimeout: 180_000 });

test.each(Object.entries(WALKS))(
  "%s: every place is accessible and fits the smallest window",
  async (walk, places) => {
    const app = await startWalk(walk);
    for (const [place, way] of Object.entries(places)) {
      for (const step of way) await step(app);
      expect.soft(await inspect(app.page), place).toEqual([]);
    }
  },
);
