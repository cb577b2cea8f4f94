import type { Point } from "./layout.ts";

export const TICK_MS = 100;

export const tickAt = (now: number): number => Math.floor(now / TICK_MS);

export type Activity = "at_desk" | "walking" | "at_pantry" | "returning";

/** Where a character stands, or the leg that it walks. A leg is drawn from these fields alone. */
export interface WalkState {
  readonly activity: Activity;
  /** While it moves, the end of the leg. */
  readonly pos: Point;
  readonly from: Point;
  readonly startTick: number;
  /** The end of the leg, or of the stay in the pantry. */
  readonly untilTick: number;
  /** In scene pixels a second. */
  readonly speed: number;
  readonly moveMs: number;
  /** The equal jumps in which the leg is drawn. */
  readonly steps: number;
  readonly facing: "south" | "east" | "north" | "west";
  /** The points after this leg. */
  readonly route: readonly Point[];
}

export const isMoving = ({ activity }: WalkState): boolean =>
  activity === "walking" || activity === "returning";

export const destination = ({ route, pos }: WalkState): Point => route.at(-1) ?? pos;

export const still = (at: Point, activity: Activity, tick: number, until = tick): WalkState => ({
  activity,
  pos: at,
  from: at,
  startTick: tick,
  untilTick: until,
  speed: 0,
  moveMs: 0,
  steps: 1,
  facing: "south",
  route: [],
});

/** The first leg of a route. */
export function leg(
  activity: Activity,
  from: Point,
  [to = from, ...route]: readonly Point[],
  { tick, speed, px }: { tick: number; speed: number; px: number },
): WalkState {
  const length = Math.hypot(to.x - from.x, to.y - from.y);
  const moveMs = Math.round((length / speed) * 1000);
  return {
    activity,
    pos: to,
    from,
    startTick: tick,
    untilTick: tick + Math.ceil(moveMs / TICK_MS),
    speed,
    moveMs,
    steps: Math.max(1, Math.round(length / (2 * px))),
    facing: facingOf(from, to),
    route,
  };
}

export function estimatePosition(state: WalkState, tick: number): Point {
  const progress = (tick - state.startTick) / Math.max(1, state.untilTick - state.startTick);
  return pointOnLeg(state, Math.min(1, Math.max(0, progress)));
}

/** On whole pixels, where the art stays sharp. */
export const pointOnLeg = ({ from, pos }: WalkState, progress: number): Point => ({
  x: Math.round(from.x + (pos.x - from.x) * progress),
  y: Math.round(from.y + (pos.y - from.y) * progress),
});

/** Its places from a tick on, for as long as it is under way. */
export function* placesAhead(state: WalkState, tick: number, px: number): Generator<Point> {
  let one = state;
  for (let now = tick; ; now += 1) {
    while (now >= one.untilTick) {
      if (one.route.length === 0) return;
      one = leg(one.activity, one.pos, one.route, { tick: now, speed: one.speed, px });
    }
    yield estimatePosition(one, now);
  }
}

function facingOf(from: Point, to: Point): WalkState["facing"] {
  if (to.x !== from.x) return to.x > from.x ? "east" : "west";
  return to.y < from.y ? "north" : "south";
}
