/*
 * Draws the furniture of the lounge, partly from shapes and partly from letters that stand for
 * materials. Within a piece, what is drawn later covers what is there, so the order of the calls
 * is part of the picture.
 */
import { block, oval, solid } from "../pixels/masks.ts";
import {
  box,
  CLAY,
  DENIM,
  type Drawing,
  LINEN,
  MUSTARD,
  SAGE,
  thing,
  WALNUT,
} from "./materials.ts";

export const LOUNGE = {
  sofa(canvas) {
    // The legs start at row 17, which the base drawn later covers, so only their lower ends show.
    for (const x of [3, 29]) box(canvas, x, 17, 3, 3, WALNUT);
    solid(canvas, oval(17.5, 8, 14.5, 7, 8), SAGE, 2);
    canvas.rect(17, 2, 1, 9, SAGE.shade);
    box(canvas, 4, 15, 27, 3, SAGE);
    for (const x of [6, 18]) box(canvas, x, 11, 11, 3, SAGE);
    thing(canvas, "yyyyyy yyyyyy yyYYyy yyyyyy yyyyyy", 7, 5);
    // The arms come last to cover both ends of the base.
    for (const x of [3, 32]) solid(canvas, oval(x, 12.5, 2.1, 5.5, 6), SAGE);
  },

  "floor-lamp": (canvas) =>
    thing(
      canvas,
      `
      ..tttttt..
      ..tttttt..
      .tttttttt.
      .tttttttt.
      .tttttttt.
      tttttttttt
      tttttttttt
      yyyyyyyyyy
      ...****.y.
      ....ss..y.
      ....ss..y.
      ${"....ss.... ".repeat(20)}
      ...kkkk...
      .kkkkkkkk.
      .kkkkkkkk.`,
    ),

  "plant-small": (canvas) =>
    thing(
      canvas,
      `
      .....p.p....
      .....ppp....
      ....gggg....
      ....gGgg..gg
      ....gGgg..gg
      gg..gGgg..gg
      gg..gGgg..gg
      gg..gGgggggg
      gg..gGggggg.
      gggggGgg....
      .ggggGgg....
      ....gGgg....
      .rrrrrrrrrr.
      .rrrrrrrrrr.
      ..RRRRRRRR..
      ..rrrrrrrr..
      ..rtrrtrrt..
      ...rrrrrr...
      ...rrrrrr...`,
    ),

  rug(canvas) {
    // The rug shrunk by `inset` on each side: 1 gives 51 by 20, starting at (3, 1). The tests
    // below go from the outside in, so each sees only what the ones before it left.
    const within = (inset: number) => block(2 + inset, inset, 53 - inset * 2, 22 - inset * 2);
    canvas.fill((x, y) => {
      if (!within(0)(x, y)) return y % 2 === 1 && y < 21 && LINEN.shade;
      if (!within(1)(x, y)) return CLAY.outline;
      if (!within(3)(x, y)) return CLAY.shade;
      if (!within(4)(x, y)) return LINEN.shade;
      // The distance from the nearest diamond's centre, which repeats every 14 columns. At (14,
      // 10) it is 0.5, the mustard middle; at (18, 10) it is 4.5, the blue ring.
      const fromDiamond = Math.abs(((x + 6) % 14) - 6) + Math.abs(y - 10.5);
      if (fromDiamond < 2) return MUSTARD.shade;
      return fromDiamond > 3 && fromDiamond < 5 ? DENIM.shade : CLAY.base;
    });
  },
} satisfies Record<string, Drawing>;
