import type { FurnitureName } from "../art/furniture.ts";
import type { OfficeDecor } from "./decor.ts";
import { type OfficeLayout, type OfficeRect, pantryFeetLine } from "./layout.ts";
import {
  clearIntervals,
  createPlacer,
  type DecorPiece,
  GAP,
  type Interval,
  type SizeOf,
} from "./placing.ts";
import { laneOf } from "./routes.ts";

type Group = readonly FurnitureName[];

const LIBRARY: Group = ["bookshelf", "bookshelf", "bookshelf", "sofa", "floor-lamp"];
const ARCHIVE: Group = ["filing-cabinet", "filing-cabinet", "printer", "water-cooler"];
const SOFAS: Group = ["plant", "sofa", "floor-lamp", "sofa"];
const GREENERY: Group = ["plant-small", "plant", "plant", "plant-small"];

/** In art pixels: a carpet's reach beyond its furniture, and the bare floor between two carpets. */
const CARPET_SIDE = 8;
const CARPET_BEHIND = 20;
const CARPET_BEFORE = 16;
const NOOK_GAP = 10;
const RUNNER_H = 32;
/** In art pixels: from this height on the last aisle is a hall. */
const HALL_MIN_H = 96;

export interface Nook {
  readonly carpet: OfficeRect;
  readonly pieces: readonly DecorPiece[];
}

/** Groups of furniture for the floor that a wide room has left on both sides of its pantry. */
export function computeNooks(layout: OfficeLayout, decor: OfficeDecor, sizeOf: SizeOf): Nook[] {
  const { pantry, scene } = layout;
  const standing = [...decor.pieces, ...decor.partitions].filter(({ y, h }) => y + h > pantry.y);
  const taken = standing.map(({ x, w }) => ({ left: x, right: x + w }));
  const [left] = clearIntervals({ left: 0, right: pantry.x }, taken);
  const [right] = clearIntervals({ left: pantry.x + pantry.w, right: scene.w }, taken);
  return [
    ...(left ? spread([LIBRARY, ARCHIVE, GREENERY], left, layout, sizeOf) : []),
    ...(right ? spread([SOFAS, GREENERY, LIBRARY], right, layout, sizeOf) : []),
  ];
}

/** A carpet along the way to the pantry, where that leads through a hall. */
export function hallRunner({ aisles, px, cell }: OfficeLayout): OfficeRect | undefined {
  const hall = aisles.at(-1);
  if (!hall || hall.h < HALL_MIN_H * px) return undefined;
  const h = RUNNER_H * px;
  return { x: cell.w / 2, y: laneOf(hall) - (3 * h) / 4, w: hall.w - cell.w, h };
}

/** The groups that fit a stretch, with equal floor between them. */
function spread(
  groups: readonly Group[],
  free: Interval,
  layout: OfficeLayout,
  sizeOf: SizeOf,
): Nook[] {
  const { px } = layout;
  const feet = pantryFeetLine(layout);
  const fitting: { group: Group; w: number }[] = [];
  let spare = free.right - free.left;
  for (const group of groups) {
    const row = group.reduce((sum, name) => sum + (sizeOf(name)?.w ?? -GAP) + GAP, -GAP);
    const w = (row + 2 * CARPET_SIDE) * px;
    if (spare - w < (fitting.length + 2) * NOOK_GAP * px) continue;
    fitting.push({ group, w });
    spare -= w;
  }

  const between = Math.floor(spare / (fitting.length + 1));
  const placer = createPlacer(sizeOf, px);
  let right = free.left;
  return fitting.map(({ group, w }) => {
    const x = right + between;
    right = x + w;
    return {
      carpet: { x, y: feet - CARPET_BEHIND * px, w, h: (CARPET_BEHIND + CARPET_BEFORE) * px },
      pieces: placer.stand(group, { left: x + CARPET_SIDE * px, right }, feet, "left"),
    };
  });
}
