import { Canvas, cycle } from "../pixels/canvas.ts";
import { dye, oval, type Point, solid, stroke } from "../pixels/masks.ts";
import { BLUSH, BROWN, CHARCOAL, COLOURS, MATERIALS, ramp, WHITE } from "../pixels/palette.ts";
import { halves, heightOf, stamp, stampCentred } from "../pixels/stamp.ts";
import type { Beat, Pet } from "./beats.ts";

/*
 * The figure that the pets share, on 44 by 44 pixels: the head in rows 12 to 25, the body in 27 to
 * 35, the soles in 41. In its stamps "f" is the skin, "h" the hair, "m" the shirt and "u" the trousers.
 */
export const PET_SIZE = 44;
const MIDDLE = 22;

const SKINS = {
  fair: ramp("#6b3434", "#f0b596", "#ffd9b8", "#ffead2"),
  tan: ramp("#5a2c22", "#d1905e", "#ecb47e", "#f9d0a0"),
  brown: ramp("#3d1e1a", "#96593a", "#b5774c", "#cf9565"),
};

const HAIRS = {
  black: CHARCOAL,
  brown: BROWN,
  fair: ramp("#5f3c14", "#d29b35", "#f0c55a", "#fde592"),
  red: ramp("#521d16", "#ad4526", "#d96a32", "#f29550"),
  grey: ramp("#45445a", "#a5a7ba", "#cfd1de", "#eeeff5"),
  pink: COLOURS.pink,
};

const SHORT = `
  .....hhhhhhhhh......
  ...hhhhhhhhhhhhhh...
  ..hhhhhhhhhhhhhhhh..
  .hhhhhhhhhhhhhhhhhh.
  .hhhhhhHhhhhhhhhhhh.
  .hhhhhH..HHhhhhhhhh.
  .hhh.........HHHhhh.
  .hh..............hh.
  .h................h.`;

const CUTS = {
  short: SHORT,
  long: halves(
    `.....hhhhh ...hhhhhhh ..hhhhhhhh .hhhhhhhhh hhhhhhhhhh hhhhhhhHHh hhhhh..... ${"hhh....... ".repeat(2)} ${"hh........ ".repeat(6)} hhh....... hhhh...... .hh.......`,
  ),
  bald: halves(`${".......... ".repeat(6)} hh........ hh........ hh........ .h........`),
};

/** One picture, or a loop of them. They are placed by their lower left corner. */
type Art = string | readonly [string, ...string[]];

interface Placed {
  readonly art: Art;
  readonly at: Point;
}

/** Its place is that of the hand. */
interface Held extends Partial<Placed> {
  /** Where the hand takes it, from the lower left corner to the right and upwards. */
  readonly grip?: Point;
}

export interface Person {
  readonly skin: keyof typeof SKINS;
  readonly hair: keyof typeof HAIRS;
  readonly cut?: keyof typeof CUTS;
  readonly hat?: string;
  /** The hat's lowest row. */
  readonly brim?: number;
  /** The hat is only a band or an ornament. */
  readonly showsHair?: boolean;
  /** Painted on the face from row 18 down: glasses, a beard. */
  readonly face?: string;
  /** Letters of the palette. Sleeves of "f" are bare arms. */
  readonly shirt: string;
  readonly sleeves?: string;
  readonly trousers: string;
  /** 12 by 9, or longer for an apron or a coat. */
  readonly body: string;
}

export interface Outfit extends Person {
  readonly legs?: string;
  /** In the hand on the picture's right, which moves. */
  readonly tool?: Held;
  readonly other?: Held;
  /** The other hand moves with the tool. */
  readonly twoHanded?: boolean;
  readonly behind?: Placed;
  readonly beside?: Placed;
}

const LEGS = halves(".uuuuu .uuuu. .uuuu. .uuuu. .kkkk. kkkkk.");

export function dressed(outfit: Outfit): Pet {
  return (canvas, beat) => {
    const { tool = {}, other = {}, behind, beside } = outfit;
    if (behind) place(canvas, behind, beat);
    stampCentred(canvas, outfit.legs ?? LEGS, MIDDLE, 36, { letters: lettersOf(outfit) });
    drawBody(canvas, outfit, MIDDLE, 27 + beat.bob);

    const [rightX, rightY] = tool.at ?? [34, 33];
    const [leftX, leftY] = other.at ?? (other.art ? [10, 33] : [13, 34]);
    const right: Point = [rightX, rightY - beat.lift];
    const left: Point = [leftX, leftY + (outfit.twoHanded ? -beat.lift : beat.bob)];
    drawArm(canvas, outfit, [28.5, 29 + beat.bob], right);
    drawArm(canvas, outfit, [15.5, 29 + beat.bob], left);
    drawHead(canvas, outfit, beat, MIDDLE, 12 + beat.bob);
    for (const [{ art, grip = [0, 0] }, [x, y]] of [
      [other, left],
      [tool, right],
    ] as const) {
      if (art) place(canvas, { art, at: [x - grip[0], y + grip[1]] }, beat);
    }
    drawHand(canvas, outfit, left);
    drawHand(canvas, outfit, right);
    if (beside) place(canvas, beside, beat);
  };
}

export function place(canvas: Canvas, { art, at: [left, bottom] }: Placed, { step }: Beat): void {
  const picture = typeof art === "string" ? art : cycle(art, Math.floor((step * art.length) / 4));
  stamp(canvas, picture, left, bottom - heightOf(picture) + 1);
}

export function drawBody(canvas: Canvas, person: Person, x: number, top: number): void {
  stampCentred(canvas, person.body, x, top, { letters: lettersOf(person) });
}

export function drawArm(canvas: Canvas, person: Person, shoulder: Point, hand: Point): void {
  solid(canvas, stroke(1.5, shoulder, hand), materialOf(person, person.sleeves ?? person.shirt));
}

export function drawLeg(
  canvas: Canvas,
  person: Person,
  hip: Point,
  knee: Point,
  foot: Point,
): void {
  solid(canvas, stroke(1.6, hip, knee, foot), SKINS[person.skin]);
  dye(canvas, stroke(2.2, hip, knee), SKINS[person.skin], materialOf(person, person.trousers));
  solid(canvas, oval(foot[0] + 1, foot[1] + 1, 3, 1.4, 3), WHITE);
}

export function drawHand(canvas: Canvas, person: Person, [x, y]: Point): void {
  stamp(canvas, "fff fff fff", x - 1, y - 1, { letters: lettersOf(person) });
}

/** With `turn` the face looks to the right. */
export function drawHead(
  canvas: Canvas,
  person: Person,
  beat: Beat,
  x: number,
  top: number,
  turn = 0,
): void {
  const letters = lettersOf(person);
  solid(canvas, oval(x, top + 7, 9, 7, 3), letters.f);
  drawFace(canvas, beat, x + turn, top + 7);
  if (person.face) stampCentred(canvas, person.face, x + turn, top + 6, { letters, flat: true });
  const brim = top - 12 + (person.brim ?? 15);
  const hair = new Canvas(PET_SIZE, PET_SIZE);
  stampCentred(hair, CUTS[person.cut ?? "short"], x, top - 2, { letters });
  const hairFrom = person.hat && !person.showsHair ? brim : 0;
  canvas.fill((column, row) => row >= hairFrom && hair.get(column, row));
  if (person.hat) {
    stampCentred(canvas, person.hat, x, brim - heightOf(person.hat) + 1, { letters });
  }
}

const EYES = { open: "s# ## ##", shut: ".. .. ##", happy: ".##. #..#", crossed: "#.# .#. #.#" };
const MOUTHS = { smile: "#..# .##.", open: "#### .RR.", frown: ".##. #..#" };

/** With y at the top of the eyes. */
export function drawFace(canvas: Canvas, { eyes, mouth }: Beat, x: number, y: number): void {
  for (const side of [-1, 1]) {
    canvas.rect(x + side * 6 - 1, y + 3, 2, 1, BLUSH);
    stampCentred(canvas, EYES[eyes], x + side * 4 - 0.25, y, { flat: true });
  }
  stampCentred(canvas, MOUTHS[mouth], x, y + 4, { flat: true });
}

function lettersOf(person: Person) {
  const [m, u] = [materialOf(person, person.shirt), materialOf(person, person.trousers)];
  return { f: SKINS[person.skin], h: HAIRS[person.hair], m, u };
}

function materialOf(person: Person, letter: string) {
  return MATERIALS[letter] ?? SKINS[person.skin];
}
