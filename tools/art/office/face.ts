/*
 * Stamps a pair of eyes, the blush beside them and a mouth onto a body that is already painted.
 * The caller gives the middle of the face and the top row of open eyes, and the names of the
 * expressions select the art.
 */
import type { Canvas } from "../pixels/canvas.ts";
import { BLUSH } from "../pixels/palette.ts";
import { stampCentred } from "../pixels/stamp.ts";

/**
 * Empty rows at the top push low eyes down, so that the art can share one starting row.
 */
const EYES = {
  open: ".##. #*## #### #### .##.",
  wide: ".##. #**# #*## #### ###* .##.",
  down: ".... .##. #*## #### #### .##.",
  shut: ".... .... .... #..# .##.",
  happy: "...... ..##.. .####. ##..## ......",
  crossed: "##..## .####. ..##.. .####. ##..##",
};

const MOUTHS = {
  smile: "#..# .##.",
  tongue: "#..# .##~ ..~~",
  call: ".##. #RR# #~~# .##.",
  small: ".##. .##.",
  laugh: "###### #RRRR# .#~~#. ..##..",
  frown: ".####. #....#",
};

export type Eyes = keyof typeof EYES;
export type Mouth = keyof typeof MOUTHS;

/** How far the middle of an eye lies from the middle of the face; less when it is seen from the side. */
export const eyeGap = (turn: number) => (turn ? 5 : 6);

export function drawFace(
  canvas: Canvas,
  x: number,
  y: number,
  turn: number,
  eyes: Eyes,
  mouth: Mouth,
): void {
  for (const side of [-1, 1]) {
    const eye = x + side * eyeGap(turn);
    // Turned to the side, the cheek on the facing side gets no blush.
    if (side !== turn) canvas.rect(eye + (side < 0 ? -4 : 1), y + 5, 3, 2, BLUSH);
    stampCentred(canvas, EYES[eyes], eye - (side > 0 ? 0.25 : 0), eyes === "wide" ? y - 1 : y, {
      flat: true,
    });
  }
  // Lowered eyes reach down to y + 5, so the mouth moves to y + 6 to stay clear of them.
  stampCentred(canvas, MOUTHS[mouth], x, y + (mouth === "frown" || eyes === "down" ? 6 : 5), {
    flat: true,
  });
}
