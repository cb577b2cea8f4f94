import type { FurnitureName } from "../../pets/art/furniture.ts";
import type { OfficeDecor } from "./decor.ts";
import { type OfficeLayout, type OfficeRect, PANTRY_ITEMS_X, pantryFeetLine } from "./layout.ts";
import {
  clearIntervals,
  createPlacer,
  type DecorPiece,
  GAP,
  type Interval,
  type SizeOf,
} from "./placing.ts";
import { laneOf } from "./routes.ts";
import { deskBlock } from "./walls.ts";

type Group = readonly FurnitureName[];

/** The larger ones first: the small ones are for stretches that hold nothing else. */
const GROUPS: readonly Group[] = [
  ["bookshelf", "bookshelf", "bookshelf", "sofa", "floor-lamp"],
  ["plant", "sofa", "floor-lamp", "sofa"],
  ["plant-small", "plant", "plant", "plant-small"],
  ["filing-cabinet", "filing-cabinet", "printer", "water-cooler"],
  ["sofa", "floor-lamp"],
  ["bookshelf", "plant"],
  ["plant", "plant-small"],
];

/** In art pixels: a carpet's reach beyond its furniture, and the bare floor between two carpets. */
const CARPET_SIDE = 8;
const CARPET_BEHIND = 20;
const CARPET_BEFORE = 16;
const NOOK_GAP = 10;
/** In art pixels: the tallest piece of any group. */
const NOOK_H = 48;
const RUNNER_H = 32;
/** In art pixels: from this height on the last aisle is a hall. */
const HALL_MIN_H = 96;

interface Nook {
  readonly carpet: OfficeRect;
  readonly pieces: readonly DecorPiece[];
}

/**
 * Groups of furniture for the floor that a large room has left: beside the desks, beside the pantry
 * and along the foot of a hall.
 */
export function computeNooks(layout: OfficeLayout, decor: OfficeDecor, sizeOf: SizeOf): Nook[] {
  const { desks, pantry, scene, px } = layout;
  const obstacles = [...decor.pieces, ...decor.partitions, pantry, ...walkways(layout)];
  const lines = [
    ...desks.slice(0, 1).map(({ anchor }) => anchor.y),
    pantry.y - (CARPET_BEFORE + NOOK_GAP) * px,
    pantryFeetLine(layout),
  ];
  const nooks: Nook[] = [];
  let groups = GROUPS;
  for (const feet of lines) {
    const taken = [...obstacles, ...nooks.map(({ carpet }) => carpet)]
      .filter(({ y, h }) => y + h > feet - NOOK_H * px && y < feet + CARPET_BEFORE * px)
      .map(({ x, w }) => ({ left: x, right: x + w }));
    for (const free of clearIntervals({ left: 0, right: scene.w }, taken)) {
      const chosen = fitting(groups, free, px, sizeOf);
      nooks.push(...spread(chosen, free, feet, px, sizeOf));
      // None comes again before the others have had their turn.
      groups = [...groups.filter((group) => !chosen.includes(group)), ...chosen];
    }
  }
  return nooks;
}

/** Carpets along the way to the pantry's door, where that leads through a hall. */
export function hallRunners(layout: OfficeLayout): OfficeRect[] {
  const { aisles, pantry, px, cell } = layout;
  const hall = aisles.at(-1);
  if (!hall || hall.h < HALL_MIN_H * px) return [];
  const [lane, h] = [laneOf(hall), RUNNER_H * px];
  const inset = Math.min(cell.w / 2, pantry.x);
  return [
    { x: pantry.x, y: lane, w: PANTRY_ITEMS_X, h: pantry.y - lane },
    { x: inset, y: lane - (3 * h) / 4, w: hall.w - 2 * inset, h },
  ];
}

/** The desks with the gangways round them, the last aisle's lane, and the way down to the door. */
function walkways(layout: OfficeLayout): OfficeRect[] {
  const { aisles, pantry, scene, sprite, px } = layout;
  const { left, right } = deskBlock(layout);
  const lane = laneOf(aisles.at(-1) ?? pantry);
  const door = pantry.x + PANTRY_ITEMS_X / 2;
  return [
    { x: left - sprite / 2, y: 0, w: right - left + sprite, h: lane },
    { x: 0, y: lane, w: scene.w, h: px },
    { x: door - sprite / 2, y: lane, w: sprite, h: pantry.y - lane },
  ];
}

const carpetWidth = (group: Group, px: number, sizeOf: SizeOf): number =>
  group.reduce((sum, name) => sum + (sizeOf(name)?.w ?? -GAP) + GAP, 2 * CARPET_SIDE - GAP) * px;

function fitting(groups: readonly Group[], free: Interval, px: number, sizeOf: SizeOf): Group[] {
  let spare = free.right - free.left - NOOK_GAP * px;
  return groups.filter((group) => {
    const needed = carpetWidth(group, px, sizeOf) + NOOK_GAP * px;
    if (needed > spare) return false;
    // A long stretch isn't lined from end to end.
    spare -= needed + 3 * NOOK_GAP * px;
    return true;
  });
}

/** With equal floor between them. */
function spread(
  groups: readonly Group[],
  free: Interval,
  feet: number,
  px: number,
  sizeOf: SizeOf,
): Nook[] {
  const filled = groups.reduce((sum, group) => sum + carpetWidth(group, px, sizeOf), 0);
  const between = Math.floor((free.right - free.left - filled) / (groups.length + 1));
  const placer = createPlacer(sizeOf, px);
  let right = free.left;
  return groups.map((group) => {
    const [x, w] = [right + between, carpetWidth(group, px, sizeOf)];
    right = x + w;
    return {
      carpet: { x, y: feet - CARPET_BEHIND * px, w, h: (CARPET_BEHIND + CARPET_BEFORE) * px },
      pieces: placer.stand(group, { left: x + CARPET_SIDE * px, right }, feet, "left"),
    };
  });
}
