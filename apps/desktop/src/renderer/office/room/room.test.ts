/*
 * Checks the room's geometry for fixed viewports and numbers of agents, from the layout through
 * the decor to the nooks, each computed from the one before. The first tests compare with exact
 * coordinates, so a changed constant or picture size shows up here. The last one checks a rule
 * instead: carpets may overlap neither furniture, pantry, partitions and routes nor each other.
 */
import { expect, test } from "vitest";
import { type FurnitureName, OFFICE_FURNITURE_META } from "../../pets/art/furniture.ts";
import { computeDecor } from "./decor.ts";
import { computeLayout, type OfficeLayout } from "./layout.ts";
import { computeNooks } from "./nooks.ts";
import { routeToSpot } from "./routes.ts";

const sizeOf = (name: FurnitureName) => OFFICE_FURNITURE_META[name];
/**
 * Sizes can be swapped to act as if a picture were missing.
 */
const placesIn = (layout: OfficeLayout, sizes: Parameters<typeof computeDecor>[1] = sizeOf) =>
  computeDecor(layout, sizes).pieces.map(({ name, x, y }) => `${name} ${x},${y}`);

/**
 * For five agents the row starts at (928 - 5 * 136) / 2 = 124, so the first anchor is at 124 + 68
 * = 192. The last two cases are the edges: a height of 219 in a viewport of 200 scrolls, and a
 * negative width counts as 0, which still gives one column but no place to stand in the pantry.
 */
const layouts: [w: number, h: number, n: number, expected: object][] = [
  [
    928,
    588,
    5,
    {
      px: 2,
      scroll: false,
      sprite: 102,
      cell: { w: 136, h: 174 },
      desks: [192, 328, 464, 600, 736].map((x) => ({ anchor: { x, y: 242 } })),
      aisles: [{ y: 314, h: 126 }],
      pantry: { x: 130, y: 440, w: 668, h: 148 },
      pantryPoints: [189, 299, 409, 519, 629, 739].map((x) => ({ x, y: 550 })),
      bubbleCap: 12,
      wanderCap: 6,
    },
  ],
  [
    928,
    588,
    0,
    {
      px: 4,
      dense: true,
      aisles: [{ y: 344, h: 8 }],
      pantry: { x: 142, y: 352, w: 644, h: 236 },
      pantryPoints: [252, 464, 676].map((x) => ({ x, y: 566 })),
      bubbleCap: 6,
    },
  ],
  // Small art leaves room for the names: two rows of three, and none touch.
  [474, 408, 6, { px: 1, cols: 3, rows: 2, cell: { w: 136 }, dense: false }],
  // Where the state stands beside the name, a desk takes more room.
  [474, 408, 20, { px: 1, cols: 4, rows: 5, cell: { w: 118 }, dense: true }],
  [852, 585, 30, { px: 1, cols: 10, rows: 3, cell: { w: 85 }, dense: false }],
  [1572, 866, 12, { px: 2, cols: 6, rows: 2 }],
  [1400, 900, 30, { cols: 10, aisles: [{ h: 51 }, { h: 51 }, { y: 727, h: 25 }] }],
  [300.9, 200, 2, { px: 1, dense: true, scroll: true, scene: { w: 300, h: 219 } }],
  [-5, 0, 3, { cols: 1, rows: 3, pantry: { w: 0 }, pantryPoints: [], wanderCap: 0 }],
];

// Fields left out of a case aren't checked, but a listed array must have the right length, so
// `aisles` also fixes the number of rows.
test.each(layouts)("the room of %d x %d for %d agents", (w, h, n, expected) => {
  expect(computeLayout({ w, h }, n)).toMatchObject(expected);
});

test("the walls and furniture of a room for five", () => {
  const layout = computeLayout({ w: 928, h: 588 }, 5);
  // Partitions stand at both edges of the scene and on either side of the pantry: 130 - 8 = 122
  // and 130 + 668 = 798.
  expect(computeDecor(layout, sizeOf)).toMatchObject({
    wall: { h: 140, skirting: 8, panel: 12 },
    partitions: [0, 920, 122, 798].map((x) => ({ x, w: 8 })),
  });
  // The order counts as well: the rug comes before the table that stands on it.
  expect(placesIn(layout)).toEqual([
    "picture 110,46",
    "window-tall 236,38",
    "clock 382,46",
    "window-tall 508,38",
    "whiteboard 646,46",
    "window-tall 780,38",
    "rug 794,396",
    "meeting-table 805,386",
    "plant-small 110,390",
    "bookshelf 16,472",
    "filing-cabinet 62,494",
    "sofa 842,500",
    "plant-small 88,200",
    "plant-small 812,200",
  ]);
  const withoutBookshelf = (name: FurnitureName) =>
    name === "bookshelf" ? undefined : sizeOf(name);
  // A piece without a picture takes up no width, so the cabinet moves from 62 to the bookshelf's
  // place at 16.
  expect(placesIn(layout, withoutBookshelf)).toContain("filing-cabinet 16,494");
});

test("a crowded room leaves out what doesn't fit, and empty cells get plants", () => {
  expect(placesIn(computeLayout({ w: 928, h: 588 }, 0))).toEqual([
    "bookshelf 32,410",
    "floor-lamp 848,406",
  ]);
  // Two rows of ten hold 19 agents, which leaves the last cell, from 1244 to 1380, for the plant.
  const places = placesIn(computeLayout({ w: 1400, h: 900 }, 19));
  expect(places).toEqual(expect.arrayContaining(["plant 1284,424"]));
  expect(places.filter((place) => /^(coat-stand|meeting-table)/.test(place))).toHaveLength(2);
});

test.each([
  [928, 588, 5, false],
  [932, 535, 1, true],
  [1570, 860, 6, true],
  [1570, 860, 24, true],
  [1570, 860, 60, true],
  [2400, 1300, 3, true],
])("the nooks of %d x %d for %d agents are in nobody's way", (w, h, n, hasNooks) => {
  const layout = computeLayout({ w, h }, n);
  const decor = computeDecor(layout, sizeOf);
  const carpets = computeNooks(layout, decor, sizeOf).map(({ carpet }) => carpet);
  // Where nooks are expected, this keeps the loop below from passing with no carpets at all.
  expect(carpets.length > 0).toBe(hasNooks);

  // Each leg becomes a rectangle with no width or no height. The strict comparisons below still
  // catch one that crosses a carpet, but not one that runs along its edge.
  const legs = layout.desks.flatMap(({ anchor }) => {
    const route = routeToSpot(anchor, layout.pantryPoints[0] ?? anchor, layout);
    return route.map((to, index) => {
      const from = route[index - 1] ?? anchor;
      const [x, y] = [Math.min(from.x, to.x), Math.min(from.y, to.y)];
      return { x, y, w: Math.abs(to.x - from.x), h: Math.abs(to.y - from.y) };
    });
  });
  const all = [layout.pantry, ...decor.partitions, ...decor.pieces, ...legs, ...carpets];
  for (const a of carpets) {
    const touched = all.filter(
      (b) => a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h,
    );
    // `all` holds the carpets too, so each one finds itself and must find nothing else.
    expect(touched).toEqual([a]);
  }
});
