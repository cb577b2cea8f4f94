/*
 * Checks how pictures and their measures are looked up, and what stands in when one is lacking.
 * Some tests use the real tables and assets, so redrawn art may change the numbers expected here.
 * Others pass small tables or their own path function, to reach cases that the real art doesn't
 * have.
 */
import { expect, test } from "vitest";
import { DEFAULT_ART_BOX, measureArt, OFFICE_ART_BOX } from "./art-box.ts";
import { createResolveSheet, resolveFurniture, resolveSheet } from "./resolve.ts";
import { OFFICE_KINDS, OFFICE_SHEETS } from "./sheets.ts";

const NOTHING = {
  frames: 1,
  rows: 1,
  fps: 1,
  top: 0,
  url: expect.stringMatching(/^data:image\/png/),
};

test("a pose without a picture falls back to the idle sheet, with that sheet's measures", () => {
  const idle = {
    fps: 5,
    baseline: 57,
    top: 14,
    url: expect.stringContaining("pear-mint-scarf/idle"),
  };
  expect(resolveSheet("pear-mint-scarf", "seated")).toMatchObject(idle);
  expect(resolveSheet("pear-mint-scarf", "typing")).toMatchObject({ fps: 10, top: 16 });

  // This path function hands back the path itself as the address, so the result shows which file
  // was chosen. Typing goes on to seated, which has no measures, and ends at idle.
  const withoutTyping = createResolveSheet(OFFICE_SHEETS, OFFICE_KINDS, (path) =>
    path.endsWith("typing.png") ? undefined : path,
  );
  expect(withoutTyping("pear-mint-scarf", "typing")).toMatchObject(idle);
});

test("an unknown kind gets an empty frame of a character's size", () => {
  // "constructor" names something that every plain object inherits, so a lookup by it finds a
  // value, but one without a pose.
  for (const kind of ["", "constructor"]) {
    expect(resolveSheet(kind, "walk")).toEqual({
      ...NOTHING,
      frameW: 64,
      frameH: 64,
      baseline: 63,
    });
  }
  // With no kinds there is no idle sheet to take a size from, so the default of 92 applies.
  const withoutKinds = createResolveSheet({}, [], () => undefined);
  expect(withoutKinds("cat", "idle")).toEqual({ ...NOTHING, frameW: 92, frameH: 92, baseline: 91 });
});

test("furniture comes with its foot, or not at all", () => {
  expect(resolveFurniture("sofa")).toMatchObject({ w: 35, h: 21, foot: 0 });
  expect(resolveFurniture("fridge")).toMatchObject({ foot: 5 });
  expect(resolveFurniture("piano")).toBeUndefined();
});

test("the art box is measured from the tables, and the defaults fill what they lack", () => {
  expect(OFFICE_ART_BOX).toEqual(DEFAULT_ART_BOX);
  const defaults = { desk: { w: 1, h: 2 }, figure: 3, pantry: 4, pantryRow: 5 };
  expect(measureArt({}, {}, defaults)).toEqual(defaults);
  // Two of the four pantry pieces are enough for a row: 10 + 8 + 6 = 24, with one gap, and the
  // taller is 30. The desk is left out, so its default remains.
  const pantry = { "coffee-machine": { w: 10, h: 20 }, plant: { w: 6, h: 30 } };
  expect(measureArt(OFFICE_SHEETS, pantry, defaults)).toEqual({
    ...defaults,
    figure: 51,
    pantry: 30,
    pantryRow: 24,
  });
});
