import {
  deskBelow,
  type OfficeLayout,
  type OfficeRect,
  PANTRY_ITEMS_X,
  PANTRY_PAD,
  type Point,
  pantryFeetLine,
} from "./layout.ts";
import { deskBlock } from "./walls.ts";

export const samePoint = (a: Point, b: Point): boolean => a.x === b.x && a.y === b.y;

/** The line along an aisle on which characters walk. */
export const laneOf = ({ y, h }: OfficeRect): number => y + Math.floor(h / 2);

/** Out beside the desk, down between the desks, along the last aisle and in at the pantry's door. */
export function routeToSpot(anchor: Point, spot: Point, layout: OfficeLayout): Point[] {
  const { aisles, pantry } = layout;
  const door = pantry.x + PANTRY_ITEMS_X / 2;
  const gap = gapBeside(anchor, door, layout);
  const aisle = laneOf(aisles.at(-1) ?? pantry);
  // In the pantry one walks a little before those who stand there.
  const front = spot.y + PANTRY_PAD;
  const way = [
    { x: gap, y: anchor.y },
    { x: gap, y: aisle },
    { x: door, y: aisle },
    { x: door, y: front },
    { x: spot.x, y: front },
    spot,
  ];
  return cutAtFurniture(anchor, way, layout);
}

/** On the side towards the door, where there is room to walk. */
function gapBeside({ x }: Point, door: number, layout: OfficeLayout): number {
  const { cell, sprite, scene } = layout;
  const half = Math.floor(cell.w / 2);
  const [near, far] = x > door ? [x - half, x + half] : [x + half, x - half];
  const { left, right } = deskBlock(layout);
  // Plants stand at the ends of the rows, so the way leads between two desks wherever there are two.
  const hasRoom =
    right - left > cell.w
      ? near > left && near < right
      : near >= sprite / 4 && near <= scene.w - sprite / 4;
  return hasRoom ? near : far;
}

/** A leg is drawn at one depth, so it ends where the walker comes out from behind furniture. */
function cutAtFurniture(from: Point, points: readonly Point[], layout: OfficeLayout): Point[] {
  const rows = layout.desks.filter(({ col }) => col === 0);
  const fronts = [
    ...rows.map(({ anchor }) => anchor.y + deskBelow(layout)),
    pantryFeetLine(layout),
  ];
  const cut = points.flatMap((to, index) => {
    const { y: start } = points[index - 1] ?? from;
    const passed = fronts.filter((y) => Math.min(start, to.y) < y && y < Math.max(start, to.y));
    return [...(start < to.y ? passed : passed.reverse()).map((y) => ({ x: to.x, y })), to];
  });
  return cut.filter((point, index) => !samePoint(point, cut[index - 1] ?? from));
}
