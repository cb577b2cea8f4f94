/*
 * Composes one frame of a character from a shape, a colour and an accessory, in the pose that a
 * stance describes. The body is first measured into a wearer, whose rows and edges then place the
 * legs, arms, face and accessory. Layers are painted from back to front on a new canvas. Since
 * hats and ears add an unknown height, whole frames are drawn and measured until the figure's
 * highest pixel lands on the wanted row.
 */
import type { OfficeKind } from "../../../apps/desktop/src/renderer/pets/art/sheets.ts";
import { Canvas } from "../pixels/canvas.ts";
import { both, oval, type Point, solid, stroke, traced, union } from "../pixels/masks.ts";
import { COLOURS, type Ramp, ramp } from "../pixels/palette.ts";
import { stampCentred } from "../pixels/stamp.ts";
import { ACCENTS, ACCESSORIES, type Accessory, type Wearer } from "./accessories.ts";
import { drawFace } from "./face.ts";
import { SHAPES, type Shape } from "./shapes.ts";
import type { Hand, Stance } from "./stance.ts";

const FRAME = 64;
/** The desk hides the lowest twelve rows of a seated figure; the keys lie just above them. */
const KEYS_ABOVE_GROUND = 13;

const PAW = ".mmm. mmmmm mmmmm mMmMm .mmm.";

interface Parts {
  readonly shape: Shape;
  readonly colour: keyof typeof COLOURS;
  readonly accessory: Accessory;
}

/** One frame of a character, which reaches exactly from the stance's top to its ground. */
export function drawCharacter(kind: OfficeKind, stance: Stance): Canvas {
  const parts = partsOf(kind);
  // Ears, leaves and hats stand above the body, so its own top is found by trying.
  let top = stance.top + 8;
  // With stance.top 4 the first try uses 12. If a hat then reaches row 2, miss is 2 and the next
  // try uses 14. Moving the top also changes the body's height and its rounded rows, so one
  // correction may not be enough. The prop is left out, or a sign above the head would be measured
  // instead.
  for (let attempt = 0; attempt < 5; attempt++) {
    const miss = stance.top - draw(parts, { ...stance, prop: undefined }, top).top();
    if (miss === 0) return draw(parts, stance, top);
    top += miss;
  }
  throw new Error(`"${kind}" doesn't fit under row ${stance.top}`);
}

function partsOf(kind: OfficeKind): Parts {
  // A kind reads shape, colour, accessory. An unknown part throws here, before anything is drawn.
  const [shapeName = "", colour = "", accessoryName = ""] = kind.split("-");
  const [shape, accessory] = [SHAPES[shapeName], ACCESSORIES[accessoryName]];
  if (!shape || !accessory || !(colour in COLOURS)) throw new Error(`Can't draw "${kind}"`);
  return { shape, accessory, colour: colour as Parts["colour"] };
}

function draw(parts: Parts, stance: Stance, top: number): Canvas {
  const { shape, accessory } = parts;
  const canvas = new Canvas(FRAME, FRAME);
  const wearer = measure(canvas, parts, stance, top);
  const skin = shape.skin ?? wearer.colour;

  // Called once before the body and once after it, and each arm passes in just one of the calls.
  // Shapes with arms of their own skip this unless the hands are on the keys.
  const drawArms = (inFront: boolean) => {
    // From the side only the arm away from the facing direction is drawn: east takes hands[0],
    // west hands[1].
    for (const side of wearer.turn ? [-wearer.turn] : [-1, 1]) {
      const held = stance.hands[side < 0 ? 0 : 1];
      const hanging = "down" in held && held.down > 0;
      // An arm that hangs comes out from behind the body, which keeps the body's outline whole.
      if (inFront === (hanging && !wearer.turn) || ("down" in held && shape.ownArms)) continue;
      const [shoulder, hand] = arm(wearer, side, held, stance.ground);
      if ("overKeys" in held) {
        // One tone lighter than the skin, which sets the paws off from the body behind them.
        const paw = ramp(skin.outline, skin.base, skin.light, skin.light);
        stampCentred(canvas, PAW, hand[0], hand[1] - 2, { letters: { m: paw } });
        continue;
      }
      solid(canvas, union(stroke(1.5, shoulder, hand), oval(...hand, 2.3, 2.3)), skin);
      // No outline cuts the arm off at the shoulder.
      if (inFront && !wearer.turn) joinAt(shoulder);
    }
  };
  const joinAt = (shoulder: Point) => {
    // Only outline pixels inside the body and close to the shoulder are repainted, so the outer
    // contour remains.
    const joint = both(wearer.body, oval(...shoulder, 3.5, 3.5));
    canvas.fill((x, y) => joint(x, y) && canvas.get(x, y) === skin.outline && skin.base);
  };

  accessory.behind?.(canvas, wearer);
  shape.behind?.(canvas, wearer);
  // Legs start inside the body, so they must be painted before it.
  drawLegs(canvas, wearer, stance, shape, skin);
  drawArms(false);
  solid(canvas, wearer.body, skin, 4);
  shape.over?.(canvas, wearer);
  if (stance.facing !== "north") {
    drawFace(canvas, wearer.front, wearer.eyes, wearer.turn, stance.eyes, stance.mouth);
    shape.features?.(canvas, wearer.front, wearer.eyes, wearer);
  }
  accessory.over(canvas, wearer);
  const [, leftHand] = arm(wearer, -1, stance.hands[0], stance.ground);
  // The prop goes between the body and the front arms, so that a raised hand closes over what it
  // holds. Shapes with their own arms get a fixed point beside the head.
  stance.prop?.(canvas, shape.ownArms ? [wearer.cx - 19, wearer.eyes] : leftHand);
  drawArms(true);
  return canvas;
}

function measure(canvas: Canvas, { shape, colour }: Parts, stance: Stance, top: number): Wearer {
  const height = stance.ground - shape.legs - (stance.tiptoe ?? 0) - top;
  const turn = { east: 1, west: -1, north: 0, south: 0 }[stance.facing];
  const room = {
    cx: FRAME / 2 + (stance.lean ?? 0),
    top,
    height,
    at: (part: number) => top + part * height,
    colour: COLOURS[colour],
    facing: stance.facing,
    turn,
    sway: stance.sway ?? 0,
    // How far a hand is lifted above its shoulder: down -8 gives 8, while a hanging hand or one on
    // the keys gives 0.
    raised: (side: number) => {
      const hand = stance.hands[side < 0 ? 0 : 1];
      return "down" in hand ? Math.max(0, -hand.down) : 0;
    },
  };
  const body = traced(canvas, shape.body(room));
  // Rounded because art is stamped, and edges are looked up, on whole rows.
  const eyes = Math.round(room.at(shape.eyes));
  return {
    ...room,
    body,
    front: room.cx + turn * 5,
    head: Math.round(room.at(shape.head)),
    eyes,
    neck: eyes + 10,
    ears: shape.ownArms ? Math.round(room.at(shape.head)) - 1 : eyes + 1,
    accent: ACCENTS[colour],
    // Walks inwards from the frame's border to the first body pixel. A row without any ends at cx,
    // which needs a whole-numbered lean: x would step past a fractional cx and never stop.
    edge(row, side) {
      let x = side < 0 ? 0 : FRAME - 1;
      while (x !== room.cx && !body(x, row)) x -= side;
      return x;
    },
  };
}

function drawLegs(
  canvas: Canvas,
  { cx, turn, at }: Wearer,
  stance: Stance,
  shape: Shape,
  skin: Ramp,
): void {
  const inShade = ramp(skin.outline, skin.shade, skin.shade, skin.base);
  for (const [i, side] of [-1, 1].entries()) {
    const [ahead, up] = stance.steps?.[i] ?? [0, 0];
    const apart = shape.stand ?? (turn ? 2 : 6);
    // Counts from the frame's middle instead of cx, so the feet stay put while the body leans.
    // `ahead` has no effect from the front or back, where turn is 0.
    const x = FRAME / 2 + side * apart + turn * Math.round(shape.stand ? ahead / 3 : ahead);
    const y = stance.ground - up - 1.5;
    // The leg begins three rows inside the body, or above the foot if the body hangs lower than
    // that.
    const leg = stroke(1.6, [cx + side * apart, Math.min(y - 1, at(1) - 3)], [x, y - 1]);
    solid(canvas, union(leg, oval(x + (turn || side), y, 3.6, 1.6, 3)), inShade);
  }
}

function arm(
  wearer: Wearer,
  side: number,
  hand: Hand,
  ground: number,
): [shoulder: Point, hand: Point] {
  const row = wearer.neck;
  // Multiplying by side makes the outermost edge the largest on either side. Left edges 16 and 14
  // give -14, so outer becomes 15, the mirror of 49 on the right.
  const widest = Math.max(...[row, row + 4].map((y) => side * wearer.edge(y, side)));
  const outer = side * widest + (side > 0 ? 0 : 1);
  const shoulder: Point = [wearer.turn ? wearer.cx + side * 4 : outer, row + (wearer.turn ? 3 : 1)];
  if ("overKeys" in hand) {
    // Hands on the keys are counted from the ground, not the shoulder, so they meet the keyboard
    // whatever the body's height.
    return [shoulder, [wearer.cx + side * 9, ground - KEYS_ABOVE_GROUND - hand.overKeys]];
  }
  return [shoulder, [shoulder[0] + side * hand.out, shoulder[1] + hand.down]];
}
