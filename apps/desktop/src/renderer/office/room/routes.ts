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
  const { beside, corner, inside } = landmarks(anchor, layout);
  const way = [beside, ...through(beside, [corner, inside, spot], layout)];
  return cutAtFurniture(anchor, way, layout);
}

/** The points from one place to another: to a lane, along it, and on to the target. */
export function computeRoute(from: Point, to: Point, layout: OfficeLayout): Point[] {
  const lanes = laneYs(layout);
  if (from.x === to.x || (from.y === to.y && lanes.includes(from.y))) return [to];
  const offLane = [from, to].find(({ y }) => !lanes.includes(y));
  const lane = nearestLane((offLane ?? from).y, lanes);
  return withoutStandstills(from, [{ x: from.x, y: lane }, { x: to.x, y: lane }, to]);
}

function landmarks(anchor: Point, layout: OfficeLayout) {
  const { pantry, cell, sprite, scene } = layout;
  const [lastAisle = pantry.y, frontLane = pantry.y] = laneYs(layout).slice(-2);
  const door = pantry.x + PANTRY_ITEMS_X / 2;
  const toDoor = (anchor.x > door ? -1 : 1) * Math.floor(cell.w / 2);
  const block = deskBlock(layout);
  // Plants stand at the ends of the rows, so the way leads between two desks wherever there are two.
  const hasRoom = (x: number) =>
    block.right - block.left > cell.w
      ? x > block.left && x < block.right
      : x >= sprite / 4 && x <= scene.w - sprite / 4;
  const gap = hasRoom(anchor.x + toDoor) ? anchor.x + toDoor : anchor.x - toDoor;
  return {
    beside: { x: gap, y: anchor.y },
    corner: { x: gap, y: lastAisle },
    inside: { x: door, y: frontLane },
  };
}

/** In the pantry one walks a little before those who stand there. */
function laneYs({ aisles, pantryPoints: [spot], pantry }: OfficeLayout): number[] {
  return [...aisles.map(laneOf), spot ? spot.y + PANTRY_PAD : laneOf(pantry)];
}

const nearestLane = (y: number, lanes: readonly number[]): number =>
  lanes.reduce((best, lane) => (Math.abs(lane - y) < Math.abs(best - y) ? lane : best));

const through = (from: Point, stops: readonly Point[], layout: OfficeLayout): Point[] =>
  stops.flatMap((stop, index) => computeRoute(stops[index - 1] ?? from, stop, layout));

const withoutStandstills = (from: Point, points: readonly Point[]): Point[] =>
  points.filter((point, index) => !samePoint(point, points[index - 1] ?? from));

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
  return withoutStandstills(from, cut);
}
