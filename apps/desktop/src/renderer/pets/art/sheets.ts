/**
 * The office's characters, in art pixels. `tools/art` draws the sheets to these measures, so a
 * change here needs `npm run art`.
 */

/** Shape, colour and accessory. The first twelve agents never share a shape. */
export const OFFICE_KINDS = [
  "round-blue-headphones",
  "pear-mint-scarf",
  "bean-orange-pocket",
  "star-purple-sprout",
  "cloud-pink-beanie",
  "drop-yellow-glasses",
  "mushroom-teal-bowtie",
  "acorn-red-backpack",
  "pebble-lime-cap",
  "cat-lavender-flower",
  "bunny-coral-bandana",
  "squarish-sky-tie",
  "round-teal-flower",
  "pear-red-glasses",
  "bean-sky-beanie",
  "star-coral-headphones",
  "cloud-lavender-tie",
  "drop-lime-scarf",
  "mushroom-pink-cap",
  "acorn-blue-bandana",
  "pebble-purple-bowtie",
  "cat-yellow-pocket",
  "bunny-orange-sprout",
  "squarish-mint-backpack",
] as const;

export type OfficeKind = (typeof OFFICE_KINDS)[number];
export type SheetPose = "typing" | "idle" | "needs" | "done" | "error" | "walk";
/** Nobody has a sheet for "seated": it is a step on the way to "idle". */
export type Pose = SheetPose | "seated";

export const WALK_ROW = { south: 0, east: 1, north: 2, west: 3 } as const;

export interface SheetMeta {
  readonly frameW: number;
  readonly frameH: number;
  readonly frames: number;
  readonly rows: number;
  readonly fps: number;
  /** The lowest opaque row of any frame: the line of the feet. */
  readonly baseline: number;
  /** The highest opaque row of any frame. */
  readonly top: number;
}

export type SheetTable = Readonly<Record<string, Partial<Record<Pose, SheetMeta>>>>;

export const OFFICE_SHEETS: Record<OfficeKind, Record<SheetPose, SheetMeta>> = {
  "round-blue-headphones": sheets(56, [16, 15, 15, 14, 17], [56, 13]),
  "pear-mint-scarf": sheets(57, [16, 14, 14, 12, 16], [59, 13]),
  "bean-orange-pocket": sheets(55, [16, 15, 15, 13, 17], [56, 15]),
  "star-purple-sprout": sheets(55, [11, 11, 10, 10, 11], [59, 10]),
  "cloud-pink-beanie": sheets(56, [9, 8, 8, 7, 9], [57, 4]),
  "drop-yellow-glasses": sheets(55, [11, 10, 10, 6, 11], [58, 6]),
  "mushroom-teal-bowtie": sheets(57, [13, 12, 12, 10, 13], [59, 9]),
  "acorn-red-backpack": sheets(56, [9, 8, 9, 6, 10], [61, 5]),
  "pebble-lime-cap": sheets(55, [13, 12, 13, 10, 13], [57, 13]),
  "cat-lavender-flower": sheets(56, [16, 14, 14, 13, 16], [57, 6]),
  "bunny-coral-bandana": sheets(56, [16, 15, 14, 12, 16], [59, 11]),
  "squarish-sky-tie": sheets(55, [16, 15, 15, 14, 15], [58, 13]),
  "round-teal-flower": sheets(56, [17, 15, 15, 13, 17], [59, 14]),
  "pear-red-glasses": sheets(54, [16, 15, 16, 13, 17], [56, 16]),
  "bean-sky-beanie": sheets(56, [10, 10, 10, 7, 10], [59, 7]),
  "star-coral-headphones": sheets(57, [14, 12, 13, 11, 14], [59, 13]),
  "cloud-lavender-tie": sheets(56, [15, 13, 14, 11, 15], [54, 11]),
  "drop-lime-scarf": sheets(56, [11, 10, 11, 7, 11], [59, 11]),
  "mushroom-pink-cap": sheets(57, [10, 9, 10, 7, 11], [60, 9]),
  "acorn-blue-bandana": sheets(55, [10, 9, 10, 7, 10], [58, 6]),
  "pebble-purple-bowtie": sheets(55, [19, 16, 17, 14, 19], [58, 16]),
  "cat-yellow-pocket": sheets(55, [14, 14, 13, 13, 14], [57, 7]),
  "bunny-orange-sprout": sheets(56, [9, 8, 8, 7, 10], [59, 7]),
  "squarish-mint-backpack": sheets(55, [16, 15, 15, 13, 17], [55, 14]),
};

/** The poses on the spot share a baseline and differ in their tops; the walk has both of its own. */
function sheets(
  baseline: number,
  [typing, idle, needs, done, error]: [number, number, number, number, number],
  [walkBaseline, walkTop]: [number, number],
): Record<SheetPose, SheetMeta> {
  const loop = { frameW: 64, frameH: 64, frames: 8, rows: 1, baseline };
  return {
    typing: { ...loop, fps: 10, top: typing },
    idle: { ...loop, fps: 5, top: idle },
    needs: { ...loop, fps: 10, top: needs },
    done: { ...loop, fps: 10, top: done },
    error: { ...loop, fps: 5, top: error },
    walk: { ...loop, frames: 6, rows: 4, fps: 10, baseline: walkBaseline, top: walkTop },
  };
}
