/*
 * Describes the characters' bodies as geometry: SHAPES maps a name to a form, and the form turns
 * the Room of the current frame into a Mask that says which pixels belong to the body. Bodies are
 * placed from cx, top and at(), so they stretch and sink with the room. The hooks add what a mask
 * can't hold: behind has tails, ears and stalks, over has markings and caps, features has noses
 * and whiskers. The body must be painted before over runs, because belly and the mushroom's shadow
 * recolour pixels of it. Nothing is kept between frames.
 */
import type { Canvas } from "../pixels/canvas.ts";
import {
  both,
  dye,
  type Mask,
  oval,
  type Point,
  polygon,
  rows,
  solid,
  stroke,
  union,
} from "../pixels/masks.ts";
import { BROWN, COLOURS, CREAM, type Ramp, ramp, WHITE, WOOD } from "../pixels/palette.ts";
import { stamp, stampCentred } from "../pixels/stamp.ts";
import type { Facing } from "./stance.ts";

/** The room that a body fills in one frame. It grows and shrinks as the character breathes and hops. */
export interface Room {
  readonly cx: number;
  readonly top: number;
  readonly height: number;
  /** The row at a part of the height: 0 is the top, 1 the bottom. */
  at(part: number): number;
  /**
   * The dye calls name this ramp as the one to replace, so ears, tails and caps have to be painted
   * in it before their details are dyed.
   */
  readonly colour: Ramp;
  /**
   * "north" is the view from behind: bellies and the pink of the ears are left out, and tails move
   * from behind to over.
   */
  readonly facing: Facing;
  /** -1 towards the west, 1 towards the east, else 0. */
  readonly turn: number;
  /** -1, 0 or 1: what hangs loosely swings by it. */
  readonly sway: number;
  /** How far the hand on the left (-1) or the right (1) is above its shoulder. */
  raised(side: number): number;
}

export interface Shape {
  body(room: Room): Mask;
  /** Where a hat's brim and the eyes lie, as parts of the height. */
  readonly head: number;
  readonly eyes: number;
  /** Rows between the body and the floor. */
  readonly legs: number;
  /** How far the feet stand from the middle. */
  readonly stand?: number;
  /** The form has points that are its arms. */
  readonly ownArms?: boolean;
  /** The body's own material, where the colour goes to another part. */
  readonly skin?: Ramp;
  behind?(canvas: Canvas, room: Room): void;
  over?(canvas: Canvas, room: Room): void;
  /** Drawn on the face, with x in its middle and y at the top of the eyes. */
  features?(canvas: Canvas, x: number, y: number, room: Room): void;
}

/**
 * Half the height serves as the vertical radius around the middle, so the form reaches from the
 * top of the room to its bottom. The power goes from 2.05 for round up to 6 for squarish.
 */
const egg = (width: number, power: number) => (room: Room) =>
  oval(room.cx, room.at(0.5), width, room.height / 2, power);

/** A form by its half width at each part of the height. */
const turned =
  (halfWidth: (part: number) => number, bend = (_part: number, _room: Room) => 0) =>
  (room: Room): Mask =>
  (x, y) => {
    // Measured at the pixel's centre, hence the half: with top 10 and height 20, row 10 gives
    // 0.025 and row 29 gives 0.975. Rows outside the body fail the test before halfWidth is asked.
    const part = (y + 0.5 - room.top) / room.height;
    return (
      part > 0 && part < 1 && Math.abs(x + 0.5 - room.cx - bend(part, room)) <= halfWidth(part)
    );
  };

/** From 1 in the middle of a stretch to 0 at its ends, as a circle falls. */
const bulge = (part: number, middle: number, reach: number, power = 2) =>
  Math.max(0, 1 - Math.abs((part - middle) / reach) ** power) ** (1 / power);

/**
 * Climbs from 0 to 1 along half a cosine wave, level at both ends. The clamp holds the ends:
 * between 0.25 and 0.72, a part of 0.1 gives 0, 0.485 gives 0.5 and 0.9 gives 1.
 */
const ease = (part: number, from: number, to: number) =>
  (1 - Math.cos(Math.PI * Math.min(1, Math.max(0, (part - from) / (to - from))))) / 2;

/**
 * The outline stays while base and light each move one place along, so the patch keeps its edge
 * and loses its darkest tone.
 */
const paler = (colour: Ramp) => ramp(colour.outline, colour.base, colour.light, colour.light);

function belly(canvas: Canvas, room: Room): void {
  if (room.facing === "north") return;
  // The patch spans 0.70 to 1.14 of the height, past the bottom edge; naming room.colour as the
  // ramp to replace ties it to the painted body.
  const patch = oval(room.cx + room.turn * 4, room.at(0.92), 8, room.height * 0.22);
  dye(canvas, patch, room.colour, paler(room.colour));
}

/**
 * The tail lies opposite to the turn, or on the right without one. Because sway goes through x, a
 * positive sway pushes the tip outwards on either side. at is taken out of the room and called
 * alone here and in other forms, so it must work without `this`.
 */
function catTail(canvas: Canvas, { cx, at, turn, sway, colour }: Room): void {
  const side = turn ? -turn : 1;
  const x = (out: number) => cx + side * out;
  const tip: Point = [x(19 + sway), at(1) - 17];
  solid(
    canvas,
    stroke(1.7, [x(10), at(1) - 5], [x(16), at(1) - 5], [x(19), at(1) - 9], tip),
    colour,
  );
  dye(canvas, oval(tip[0], tip[1], 3, 3), colour, WHITE);
}

/**
 * A turn of 0 puts the tail in the middle, as the back view needs; otherwise it sits 15 columns
 * behind.
 */
function bunnyTail(canvas: Canvas, { cx, at, turn }: Room): void {
  solid(canvas, oval(cx - turn * 15, at(1) - 6, 3.6, 3.6), WHITE);
}

export const SHAPES: Readonly<Record<string, Shape>> = {
  round: { body: egg(16, 2.05), head: 0.2, eyes: 0.36, legs: 6, over: belly },

  pear: {
    body: turned((part) => {
      // Half the width grows from 10 near the top to 15.6 low down. Both bulges are 1 where they
      // meet the straight stretch, at 0.28 and 0.7, so the outline has no step there.
      const width = 10 + 5.6 * ease(part, 0.25, 0.72);
      return (
        width *
        (part < 0.28 ? bulge(part, 0.28, 0.28) : part > 0.7 ? bulge(part, 0.7, 0.3, 2.3) : 1)
      );
    }),
    head: 0.15,
    eyes: 0.3,
    legs: 3,
    behind(canvas, { cx, top }) {
      stamp(canvas, "d. dd .d .d", cx - 2, top - 3);
      stamp(canvas, "..gggg .ggGgg ggGgg.", cx + 2, top - 3);
    },
  },

  bean: {
    body: turned(
      (part) =>
        (12.5 + part * 1.5 - 1.6 * Math.sin(part * Math.PI) ** 6) * bulge(part, 0.5, 0.5, 3),
      // The hollow stays away from the face.
      (part, { turn }) => (2 - 3.4 * Math.sin(part * Math.PI) ** 4) * (turn > 0 ? -1 : 1),
    ),
    head: 0.19,
    eyes: 0.3,
    legs: 4,
  },

  star: {
    body({ cx, at, top, raised }) {
      // One side from the crown down to the foot. A raised hand lifts only the arm's point, by 0.3
      // of the distance: 10 rows up moves it 3.
      const side = (by: number): Point[] => [
        [cx + by * 6, at(0.28)],
        [cx + by * 17, at(0.38) - raised(by) * 0.3],
        [cx + by * 9.5, at(0.62)],
        [cx + by * 11, at(1) - 2.5],
      ];
      // The left side is reversed so that the points run once round the star; in the same order as
      // the right side, the outline would cross itself.
      return polygon(2.5, [cx, top + 2.4], ...side(1), [cx, at(0.8)], ...side(-1).reverse());
    },
    head: 0.2,
    eyes: 0.35,
    legs: 2,
    stand: 11,
    ownArms: true,
  },

  cloud: {
    // Only the vertical radii follow the height, so breathing changes how tall the cloud is and
    // not how wide. The top oval starts at 0 and three others end exactly at 1.
    body: ({ cx, at, height }) =>
      union(
        oval(cx + 2, at(0.3), 9.5, height * 0.3),
        oval(cx - 9, at(0.45), 7, height * 0.24),
        oval(cx - 14, at(0.77), 6.5, height * 0.23),
        oval(cx + 13.5, at(0.73), 7, height * 0.27),
        oval(cx, at(0.7), 15, height * 0.3, 5),
      ),
    head: 0.24,
    eyes: 0.4,
    legs: 9,
    over(canvas, { cx, at, colour }) {
      const options = { flat: true, letters: { m: colour } };
      stamp(canvas, "MM.. ..M. ...M", cx - 15, Math.round(at(0.55)), options);
      stamp(canvas, "..MM .M..", cx + 11, Math.round(at(0.47)), options);
    },
  },

  drop: {
    body: turned((part) =>
      part > 0.66
        ? 15 * bulge(part, 0.66, 0.34, 2.2)
        : 0.9 + 14.1 * Math.sin((Math.PI / 2) * (part / 0.66) ** 1.25),
    ),
    head: 0.25,
    eyes: 0.42,
    legs: 4,
  },

  mushroom: {
    body: ({ cx, at, height }) => oval(cx, at(0.64), 12, height * 0.36, 3),
    head: 0.12,
    eyes: 0.46,
    legs: 3,
    skin: CREAM,
    over(canvas, { cx, at, height, colour, turn }) {
      // Rounded because at() gives fractions while the cap's edge and its shadow need one shared
      // whole row.
      const rim = Math.round(at(0.37));
      // The upper half of an oval whose radius is the distance from the rim to the top, so the cap
      // always reaches the top of the room.
      const dome = both(oval(cx, rim - 2, 18.5, rim - 2 - at(0), 2.1), rows(0, rim - 2));
      // The shadow on the stem comes before the cap, while the stem is the only part painted here
      // in CREAM.
      dye(
        canvas,
        rows(rim, rim + 2),
        CREAM,
        ramp(CREAM.outline, CREAM.shade, CREAM.shade, CREAM.shade),
      );
      solid(canvas, union(dome, oval(cx, rim - 2, 18.5, 2.6, 3)), colour, 3);
      const spots = [
        [-11, 0.24, 3],
        [-1, 0.12, 3.5],
        [9, 0.22, 3],
        [0, 0.3, 2],
        [17, 0.3, 2],
      ] as const;
      for (const [x, part, size] of spots) {
        // The size is true at a height of 52 and flattens with the room: at 39, a spot of 3 is
        // 2.25 rows high. Replacing only the cap's colour cuts the outer spots off at its edge.
        dye(
          canvas,
          oval(cx + x + turn * 2, Math.round(at(part)), size, (size * height) / 52),
          colour,
          WHITE,
        );
      }
    },
  },

  acorn: {
    body: turned((part) => (part < 0.2 ? 0 : 14 * bulge(part, 0.42, 0.585, 2.3))),
    head: 0.15,
    eyes: 0.42,
    legs: 4,
    behind: (canvas, { cx, top }) => stamp(canvas, "..ee .eee .ee. .ee.", cx - 2, top - 3),
    // The body has no width above 0.2 of its height; the cup fills that stretch and overlaps the
    // nut down to the rim.
    over(canvas, { cx, at, top }) {
      const rim = Math.round(at(0.31));
      const cup = union(
        both(oval(cx, rim - 2, 16, rim - 2 - top), rows(0, rim - 2)),
        oval(cx, rim - 2, 16, 2.6, 3),
      );
      solid(canvas, cup, WOOD, 2);
      // Two sets of diagonals, six pixels apart, cross inside the cup. Adding 61 and not 60 shifts
      // the second set: in the top row the first marks cx and the second cx + 5. The remainders
      // must be whole, so a top between two rows with a whole cx would match nothing.
      const scales: Mask = (x, y) =>
        cup(x, y) && ((x - cx + y - top + 60) % 6 === 0 || (x - cx - y + top + 61) % 6 === 0);
      dye(canvas, scales, WOOD, ramp(WOOD.outline, BROWN.base, WOOD.shade, WOOD.base));
    },
  },

  pebble: {
    // The lowest points stop 5 rows above the bottom, the same 5 that is passed first; star pairs
    // 2.5 with 2.5. Change them together.
    body: ({ cx, at, top }) =>
      polygon(
        5,
        [cx - 6, top + 5],
        [cx + 4, top + 5.5],
        [cx + 11, at(0.4)],
        [cx + 12.5, at(1) - 8],
        [cx + 8, at(1) - 5],
        [cx - 9, at(1) - 5],
        [cx - 12.5, at(0.62)],
        [cx - 11, at(0.36)],
      ),
    head: 0.18,
    eyes: 0.3,
    legs: 4,
    over(canvas, { cx, at, colour }) {
      const options = { flat: true, letters: { m: colour } };
      stamp(canvas, "..M .MM MM. .M. .M.", cx + 9, Math.round(at(0.17)), options);
      stamp(canvas, "MM... MM... ...MM", cx - 12, Math.round(at(0.74)), options);
      stamp(canvas, "...MM MM...", cx + 5, Math.round(at(0.76)), options);
    },
  },

  cat: {
    body: egg(14.5, 2.7),
    head: 0.12,
    eyes: 0.27,
    legs: 3,
    behind(canvas, room) {
      const { cx, top, turn, colour, facing } = room;
      // Seen from behind, the tail belongs in front of the body, so over draws it instead.
      if (facing !== "north") catTail(canvas, room);
      for (const side of [-1, 1]) {
        const x = (out: number) => cx + turn + side * out;
        solid(canvas, polygon(1.2, [x(3), top + 2], [x(11), top - 4], [x(12), top + 7]), colour);
        const inner = polygon(0.3, [x(7), top + 1.5], [x(10), top - 2], [x(10.5), top + 4]);
        if (facing !== "north") dye(canvas, inner, colour, COLOURS.pink);
      }
    },
    over(canvas, room) {
      const { cx, top, turn, colour, facing } = room;
      belly(canvas, room);
      stampCentred(canvas, "MM.MM.MM MM.MM.MM .M.MM.M. ...MM...", cx + turn * 4, top + 1, {
        flat: true,
        letters: { m: colour },
      });
      // belly has already left early for this view, but the stripes above are stamped for every
      // facing.
      if (facing !== "north") return;
      const tip: Point = [cx + 5 + room.sway * 2, room.at(1) - 20];
      solid(
        canvas,
        stroke(
          1.7,
          [cx, room.at(1) - 6],
          [cx + 3, room.at(1) - 11],
          [cx + 2, room.at(1) - 16],
          tip,
        ),
        colour,
      );
      dye(canvas, oval(...tip, 3, 3), colour, WHITE);
    },
    features(canvas, x, y, { colour, turn }) {
      canvas.rect(x - 1, y + 4, 2, 1, COLOURS.red.shade);
      // In a side view only the cheek away from the turn gets whiskers.
      for (const side of turn ? [-turn] : [-1, 1]) {
        for (const row of [4, 7]) canvas.rect(x + side * 14 - 3, y + row, 6, 1, colour.outline);
      }
    },
  },

  bunny: {
    body: egg(14, 2.4),
    head: 0.1,
    eyes: 0.2,
    legs: 2,
    behind(canvas, room) {
      const { cx, top, turn, sway, colour, facing } = room;
      if (turn) bunnyTail(canvas, room);
      for (const side of [-1, 1]) {
        const root: Point = [cx + side * 6.5, top + 3];
        // Sway is added without the side, so both ears swing the same way, and a turn tilts both
        // backwards. The roots lie 3 rows inside the body.
        const tip: Point = [cx + side * 9.5 - turn * 2 + sway, top - 7];
        solid(canvas, stroke(3, root, tip), colour);
        if (facing !== "north") dye(canvas, stroke(1.1, root, tip), colour, COLOURS.pink);
      }
    },
    over(canvas, room) {
      belly(canvas, room);
      if (room.facing === "north") bunnyTail(canvas, room);
    },
    features: (canvas, x, y) => canvas.rect(x - 1, y + 4, 2, 1, COLOURS.red.shade),
  },

  squarish: { body: egg(14.5, 6), head: 0.15, eyes: 0.27, legs: 5 },
};
