import { mulberry32 } from "../../lib/random.ts";
import type { CharacterModel } from "../model/model.ts";
import type { OfficeLayout, Point } from "./layout.ts";
import { routeToSpot, samePoint } from "./routes.ts";
import {
  destination,
  estimatePosition,
  isMoving,
  leg,
  placesAhead,
  still,
  type WalkState,
} from "./walk.ts";

const WANDER_DECISION_TICKS = 10;
const WANDER_CHANCE = 0.02;
const PANTRY_STAY_TICKS = { min: 80, max: 200 };
/** In art pixels a second. */
const WALK_SPEED_PX_S = 30;
const RETURN_SPEED_PX_S = 90;
const ORIGIN: Point = { x: 0, y: 0 };

/** Who is where. The state of a character that does nothing new stays the same object. */
export interface FlavourWorld {
  readonly seed: number;
  readonly tick: number;
  readonly byAgent: ReadonlyMap<string, WalkState>;
  /** How many aren't at their desks. */
  readonly wanderers: number;
}

type Cast = readonly Pick<CharacterModel, "agentId" | "canWander">[];

interface Moment {
  readonly layout: OfficeLayout;
  readonly tick: number;
  readonly draw: () => number;
  /** Those who were on their way before this step, or have set out in it. */
  readonly underWay: WalkState[];
}

/** Everyone at their desks. */
export const beginFlavour = (characters: Cast, layout: OfficeLayout, seed: number, tick: number) =>
  stepFlavour({ seed, tick, byAgent: new Map(), wanderers: 0 }, characters, layout, tick);

/**
 * Ends the legs and stays that are over, and now and then sends an idle character to the pantry. Where
 * nobody `mayWalk` all are at their desks at once.
 */
export function stepFlavour(
  world: FlavourWorld,
  characters: Cast,
  layout: OfficeLayout,
  tick: number,
  mayWalk = true,
): FlavourWorld {
  const underWay = [...world.byAgent.values()].filter(isMoving);
  const moment = { layout, tick, draw: mulberry32((world.seed ^ tick) >>> 0), underWay };
  const byAgent = new Map(
    characters.map(({ agentId, canWander }, index) => {
      const anchor = anchorOf(layout, index);
      const known = world.byAgent.get(agentId);
      const state = mayWalk || known?.activity === "at_desk" ? known : undefined;
      return [agentId, advance(state ?? still(anchor, "at_desk", tick), anchor, canWander, moment)];
    }),
  );
  // A second step within a tick would draw the same luck for the next in line.
  if (mayWalk && tick % WANDER_DECISION_TICKS === 0 && tick !== world.tick) {
    sendWandering(byAgent, characters, moment);
  }
  return { seed: world.seed, tick, byAgent, wanderers: countAway(byAgent) };
}

/** Whether time alone can change anything at this tick; at most ticks it can't. */
export const isDue = ({ byAgent }: FlavourWorld, tick: number): boolean =>
  tick % WANDER_DECISION_TICKS === 0 ||
  byAgent.values().some((state) => isMoving(state) && tick >= state.untilTick);

const speedFor = (canWander: boolean, { px }: OfficeLayout): number =>
  (canWander ? WALK_SPEED_PX_S : RETURN_SPEED_PX_S) * px;

const anchorOf = ({ desks }: OfficeLayout, index: number): Point => desks[index]?.anchor ?? ORIGIN;

const isPantryBound = ({ activity }: WalkState): boolean =>
  activity === "walking" || activity === "at_pantry";

const countAway = (byAgent: FlavourWorld["byAgent"]): number =>
  [...byAgent.values()].filter(({ activity }) => activity !== "at_desk").length;

function advance(state: WalkState, anchor: Point, canWander: boolean, moment: Moment): WalkState {
  const { layout, tick, draw } = moment;
  const speed = speedFor(canWander, layout);
  const pace = { tick, speed, px: layout.px };
  const sitDown = () => still(anchor, "at_desk", tick);

  if (state.activity === "at_desk") return samePoint(state.pos, anchor) ? state : sitDown();
  const wayBack = wayHome(state, anchor, layout);
  // With the desks of another layout, its way may lead through furniture.
  if (!wayBack) return sitDown();
  const goHome = () => leg("returning", estimatePosition(state, tick), wayBack, pace);

  // Also one who was strolling back already breaks into a run.
  if (!canWander && (isPantryBound(state) || state.speed < speed)) return goHome();
  if (tick < state.untilTick) return state;
  if (!isMoving(state)) return setOut(goHome(), moment) ?? state;
  if (state.route.length > 0) return leg(state.activity, state.pos, state.route, pace);
  if (state.activity === "returning") return sitDown();
  const { min, max } = PANTRY_STAY_TICKS;
  return still(state.pos, "at_pantry", tick, tick + min + Math.floor(draw() * (max - min + 1)));
}

/** The points of the way that a character has come, in reverse; none if it isn't from this desk. */
function wayHome(state: WalkState, anchor: Point, layout: OfficeLayout): Point[] | undefined {
  const { pos, route } = state;
  const goal = destination(state);
  if (!isPantryBound(state)) return samePoint(goal, anchor) ? [pos, ...route] : undefined;
  if (!layout.pantryPoints.some((spot) => samePoint(spot, goal))) return undefined;
  const way = [anchor, ...routeToSpot(anchor, goal, layout)];
  const end = way.length - 1 - route.length;
  return samePoint(way[end] ?? goal, pos) ? way.slice(0, end).reverse() : undefined;
}

/** The first leg, unless somebody would be too close on the way. */
function setOut(first: WalkState, { layout, tick, underWay }: Moment): WalkState | undefined {
  const { px, sprite } = layout;
  const places = [...placesAhead(first, tick, px)];
  const meets = (other: WalkState) =>
    placesAhead(other, tick, px).some(({ x, y }, at) => {
      const own = places[at];
      return own && Math.abs(own.x - x) < sprite && Math.abs(own.y - y) < sprite / 2;
    });
  if (underWay.some(meets)) return undefined;
  underWay.push(first);
  return first;
}

function sendWandering(byAgent: Map<string, WalkState>, characters: Cast, moment: Moment): void {
  const { layout, tick, draw } = moment;
  const pace = { tick, speed: speedFor(true, layout), px: layout.px };
  const taken = [...byAgent.values()].filter(isPantryBound).map(destination);
  const free = layout.pantryPoints.filter((spot) => !taken.some((one) => samePoint(one, spot)));
  let away = countAway(byAgent);

  for (const { agentId, canWander } of characters) {
    // The farthest from the door, so that nobody has to pass those who are there.
    const spot = free.at(-1);
    if (!spot || away >= layout.wanderCap) return;
    const state = byAgent.get(agentId);
    if (!canWander || state?.activity !== "at_desk" || draw() >= WANDER_CHANCE) continue;
    const way = routeToSpot(state.pos, spot, layout);
    const first = setOut(leg("walking", state.pos, way, pace), moment);
    if (!first) continue;
    byAgent.set(agentId, first);
    free.pop();
    away += 1;
  }
}
