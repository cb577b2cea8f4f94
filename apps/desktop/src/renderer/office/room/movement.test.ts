/*
 * Runs the flavour walks over thousands of simulated ticks and checks what must hold at each of
 * them, next to a few results worked out by hand. `live` carries one world from step to step and
 * yields it each time, and `isInFurniture` judges the positions that `estimatePosition` gives for
 * a tick. No clock or outside chance plays a part: a fixed seed and start tick make each run
 * repeat exactly. Worlds are replaced and not changed, so a test can branch off from a yielded one
 * while the generator goes on from its own.
 */
import { expect, test } from "vitest";
import { mulberry32, seedFor } from "../../lib/random.ts";
import { OFFICE_FURNITURE_META } from "../../pets/art/furniture.ts";
import { computeDecor } from "./decor.ts";
import { computeLayout, type OfficeLayout, type Point, pantryFeetLine } from "./layout.ts";
import { beginFlavour, type FlavourWorld, stepFlavour } from "./movement.ts";
import { routeToSpot } from "./routes.ts";
import { estimatePosition, isMoving, leg, type WalkState } from "./walk.ts";

/**
 * The fixed coordinates below rest on this room: art pixels are 2 wide, the pantry's corner is at
 * 130,440, and the last aisle runs from y 314 to 440, so its middle is 377.
 */
const five = computeLayout({ w: 928, h: 588 }, 5);
const START = 17_000_000_000;

/**
 * Desks go by index, so the order of the cast decides who sits where.
 */
const cast = (n: number, canWander = true) =>
  Array.from({ length: n }, (_, index) => ({ agentId: `a${index}`, canWander }));

/**
 * The first world, with everyone at their desks, isn't yielded. No tick may be left out, as
 * setting out is decided at multiples of ten only.
 */
function* live(layout: OfficeLayout, ticks: number): Generator<FlavourWorld> {
  const idle = cast(layout.desks.length);
  let world = beginFlavour(idle, layout, 7, START);
  for (let tick = START + 1; tick <= START + ticks; tick += 1) {
    world = stepFlavour(world, idle, layout, tick);
    yield world;
  }
}

/**
 * The bounds are strict where characters may stand: feet on the anchor's own line are not in the
 * desk. In the pantry the leftmost 64 pixels are left free for the way in.
 */
function isInFurniture({ x, y }: Point, layout: OfficeLayout): boolean {
  const { desks, px, pantry } = layout;
  const inDesk = desks.some(
    ({ anchor }) => Math.abs(x - anchor.x) < 28 * px && y > anchor.y && y < anchor.y + 20 * px,
  );
  return inDesk || (y > pantry.y && y <= pantryFeetLine(layout) && x >= pantry.x + 64);
}

// `stepFlavour` draws its luck from this generator, so another sequence would change who walks and
// when for the same seed and tick.
test("the generator and its seed are the published ones", () => {
  expect(mulberry32(1)()).toBe(0.6270739405881613);
  expect([seedFor([], 0), seedFor(["a"], 0)]).toEqual([2166136261, 0xe40c292c]);
});

test("a route goes by the last aisle and the door, in legs that are timed by their length", () => {
  const desk = { x: 192, y: 242 };
  const route = routeToSpot(desk, { x: 189, y: 550 }, five);
  // From the desk at 192 the way goes half a cell aside to 260, clears the desk's front at 282,
  // follows the aisle's middle at 377 and enters at 130 + 32 = 162. It then passes below the
  // furniture's line at 542 to reach the spot.
  expect(route.map(({ x, y }) => `${x},${y}`)).toEqual([
    "260,242",
    "260,282",
    "260,377",
    "162,377",
    "162,542",
    "162,554",
    "189,554",
    "189,550",
  ]);
  // 377 - 242 = 135 pixels at 60 a second take 2250 ms, which is rounded up to tick 23.
  expect(leg("walking", desk, [{ x: 192, y: 377 }], { tick: 0, speed: 60, px: 2 })).toMatchObject({
    moveMs: 2250,
    untilTick: 23,
    steps: 34,
    facing: "south",
  });
});

test.each([
  [928, 588, 5],
  [1580, 860, 1],
  [1580, 860, 24],
  [476, 410, 60],
])("in %d x %d, %d idle agents visit the pantry round the furniture", (w, h, n) => {
  const layout = computeLayout({ w, h }, n);
  const stories = new Map<string, string[]>();
  const faults: string[] = [];
  // Faults are gathered and compared as a set, so one that lasts for many ticks is reported once.
  for (const { byAgent, wanderers, tick } of live(layout, 6000)) {
    if (wanderers > layout.wanderCap) faults.push("too many are away");
    const spots = [...byAgent.values()].filter(({ activity }) => activity === "at_pantry");
    // All the spots lie on one line, so equal x means the same spot.
    if (new Set(spots.map(({ pos }) => pos.x)).size < spots.length) faults.push("a shared spot");
    const walkers = [...byAgent.values()].filter(isMoving);
    const places = walkers.map((state) => estimatePosition(state, tick));
    // Half the distances that `setOut` keeps when it compares the places ahead.
    const near = (a: Point, b: Point) =>
      Math.abs(a.x - b.x) < layout.sprite / 2 && Math.abs(a.y - b.y) < layout.sprite / 4;
    if (places.some((a, at) => places.slice(at + 1).some((b) => near(a, b)))) {
      faults.push("two in one place");
    }
    for (const [id, state] of byAgent) {
      const story = stories.get(id) ?? [];
      // Only changes are noted, so a walk of many legs counts as one "walking".
      if (story.at(-1) !== state.activity) stories.set(id, [...story, state.activity]);
      if (state.activity === "at_desk") continue;
      if (state.from.x !== state.pos.x && state.from.y !== state.pos.y) faults.push("a diagonal");
      if (isInFurniture(estimatePosition(state, tick), layout)) faults.push(`${id} in furniture`);
    }
  }
  expect(new Set(faults)).toEqual(new Set());
  expect([...stories.values()].map((story) => story.slice(0, 5).join(" "))).toContain(
    "at_desk walking at_pantry returning at_desk",
  );
});

test("nobody walks through the plant at the end of a row", () => {
  const { pieces } = computeDecor(five, (name) => OFFICE_FURNITURE_META[name]);
  // Had the last desk, at 736, its way out on the right at 804, the figure would reach 834 and
  // meet the plant at 812.
  const halfFigure = 15 * five.px;
  for (const { anchor } of five.desks) {
    const [beside = anchor] = routeToSpot(anchor, { x: 189, y: 550 }, five);
    const inRow = pieces.filter(({ y, h }) => y + h === anchor.y);
    // Without this the check below would also pass in a row that has no plants.
    expect(inRow).toHaveLength(2);
    const met = inRow.filter(
      ({ x, w }) => beside.x + halfFigure > x && beside.x - halfFigure < x + w,
    );
    expect(met).toEqual([]);
  }
});

test("from every point of a stroll, work brings a character home at a run", () => {
  const busy = cast(5, false);
  const calledFrom = new Set<WalkState["activity"]>();
  for (const strolling of live(five, 1500).filter(({ tick }) => tick % 7 === 0)) {
    // Stepping again at the same tick changes nothing but the cast, so what differs is due to the
    // call to work alone.
    let world = stepFlavour(strolling, busy, five, strolling.tick);
    for (const [id, { activity, speed }] of world.byAgent) {
      if (activity === "at_desk") continue;
      // 90 art pixels a second, each 2 wide. Those already strolling back at 60 must speed up too.
      expect({ activity, speed }).toEqual({ activity: "returning", speed: 180 });
      // Should someone at a desk set out, the fallback would spoil the set compared at the end.
      calledFrom.add(strolling.byAgent.get(id)?.activity ?? "at_desk");
    }
    // The limit ends the loop if someone never arrives; the comparison with the anchors then
    // fails.
    while (world.wanderers > 0 && world.tick < strolling.tick + 120) {
      world = stepFlavour(world, busy, five, world.tick + 1);
      const places = [...world.byAgent.values()].map((one) => estimatePosition(one, world.tick));
      expect(places.filter((place) => isInFurniture(place, five))).toEqual([]);
    }
    expect([...world.byAgent.values()].map(({ pos }) => pos)).toEqual(
      five.desks.map(({ anchor }) => anchor),
    );
  }
  expect(calledFrom).toEqual(new Set(["walking", "at_pantry", "returning"]));
});

test("when a newcomer moves the desks, everyone ends up at the new one", () => {
  // Six desks are centred anew, the first at 124 instead of 192, so nobody's old place is still a
  // desk's.
  const six = computeLayout({ w: 928, h: 588 }, 6);
  // At least two must be away, so that the move catches characters in the middle of a stroll.
  let world = live(five, 6000).find(({ wanderers }) => wanderers > 1);
  expect(world).toBeDefined();
  for (let step = 0; world && step < 200; step += 1) {
    world = stepFlavour(world, cast(6, false), six, world.tick + 1);
  }
  expect([...(world?.byAgent.values() ?? [])]).toMatchObject(
    six.desks.map(({ anchor }) => ({ activity: "at_desk", pos: anchor })),
  );
});
