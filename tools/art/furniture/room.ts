/*
 * Draws the floors and what hangs on the walls. The floors are computed pixel by pixel from their
 * position, so they can repeat, while the wall pieces are layered from frame to detail. Both
 * windows start from `windowFrame`, which fills the whole opening and so has to run before the
 * view is painted.
 */
import type { Canvas } from "../pixels/canvas.ts";
import { oval, solid } from "../pixels/masks.ts";
import {
  box,
  CLAY,
  type Drawing,
  ENAMEL,
  GLASS,
  METAL,
  MUSTARD,
  OAK,
  paint,
  WALNUT,
} from "./materials.ts";

const PLANKS = ["#6d5546", "#685144", "#725a49", "#6a5345"];
const GRAIN = "#624c40";
const JOINT = "#57433a";
/**
 * Tiles are 16 wide and high, with grout in the last row and column. Their colours alternate both
 * ways, so the pattern repeats after 32 pixels.
 */
const TILES = ["#8b9488", "#77837c"];
const GROUT = "#69746f";

/** The floors, and what hangs on the wall. */
export const ROOM = {
  floor: (canvas) =>
    canvas.fill((x, y) => {
      // A plank is 8 rows high, and the four colours are enough for 32 rows.
      const plank = Math.floor(y / 8);
      // Each plank is shifted by 13 more columns, so that their grain doesn't line up. In plank 1
      // the cross line falls on x 19.
      const along = (x + plank * 13) % 32;
      if (y % 8 === 7) return JOINT;
      if (along === 0 && plank === 1) return GRAIN;
      const grain =
        (y % 8 === 2 && along > 5 && along < 13) || (y % 8 === 4 && along > 18 && along < 28);
      return grain ? GRAIN : PLANKS[plank];
    }),

  "pantry-floor": (canvas) =>
    canvas.fill((x, y) =>
      x % 16 === 15 || y % 16 === 15 ? GROUT : TILES[((x >> 4) + (y >> 4)) % 2],
    ),

  window(canvas) {
    windowFrame(canvas, 10);
    paint(canvas, "..**.......... .*****......yy ............yy", 4, 3);
    canvas.rect(2, 8, 24, 1, GLASS.light);
    for (const x of [9, 18]) canvas.rect(x, 2, 1, 7, ENAMEL.base);
    box(canvas, 1, 9, 26, 2, ENAMEL);
  },

  "window-tall"(canvas) {
    windowFrame(canvas, 19);
    canvas.rect(2, 12, 20, 7, GLASS.light);
    paint(canvas, "..**.. .****. ******", 3, 4);
    paint(canvas, ".yy. yyyy yyyy .yy.", 16, 3);
    paint(
      canvas,
      `
      ..CCC...........CC..
      ..C*C..CC.......CC..
      CCCCC..CC...CCC.CCCC
      CCC*CCCCCC..C*CCCC*C
      gggCCCggCCCCCCCCgggC
      gggggggggggggggggggg`,
      2,
      13,
    );
    // The bars are drawn after the view, as they have to cross it.
    canvas.rect(11, 2, 2, 17, ENAMEL.base);
    canvas.rect(2, 9, 20, 1, ENAMEL.base);
    box(canvas, 1, 19, 22, 2, ENAMEL);
  },

  clock(canvas) {
    solid(canvas, oval(7, 7, 6.2, 6.2), CLAY);
    // The smaller radius leaves a ring of clay around the face.
    canvas.fill((x, y) => oval(7, 7, 5, 5)(x, y) && ENAMEL.light);
    paint(
      canvas,
      `
      ....SS....
      ....#.....
      ....#.....
      ....#.....
      S...#....S
      S...####.S
      ..........
      ..........
      ..........
      ....SS....`,
      2,
      2,
    );
  },

  // The painting is 10 by 10 in a box of 12 by 12, which leaves one pixel of frame on each side.
  picture(canvas) {
    box(canvas, 1, 1, 12, 12, MUSTARD);
    paint(
      canvas,
      `
      EEEEEEEEEE
      Ecccccyyce
      Ecc*ccyyce
      Ec***cccce
      Ecb*bbccce
      Ebbbbbb*ce
      EbbbbBbbbe
      Eggbbbggge
      EgggGGggge
      Eeeeeeeeee`,
      2,
      2,
    );
  },

  whiteboard(canvas) {
    box(canvas, 1, 1, 20, 11, METAL);
    canvas.rect(2, 2, 18, 9, ENAMEL.light);
    paint(
      canvas,
      `
      bbbbb.k......rrr
      ......k.......rr
      bbb...k..r...r.r
      ......k.r.r.r...
      gggg..kr...r....
      ......k.........
      ......kkkkkkkkkk`,
      3,
      3,
    );
    // The tray overlaps the board's lowest row, so it is drawn after it, and the pens after the
    // tray.
    box(canvas, 5, 11, 12, 2, METAL);
    paint(canvas, "rrr.bbb", 7, 11);
  },

  noticeboard(canvas) {
    box(canvas, 1, 1, 14, 10, WALNUT);
    canvas.rect(2, 2, 12, 8, OAK.base);
    paint(
      canvas,
      `
      .r........b.
      ****.....yyy
      *SS*..g..yyy
      ****.ppp.YYY
      *SS*.ppp....
      ****.PPP.cr.
      .........ccc
      .........CCC`,
      2,
      2,
    );
  },
} satisfies Record<string, Drawing>;

/**
 * The width follows the canvas, with one column left on each side for the outline. On a canvas 24
 * wide, a height of 19 gives glass from column 2 to 21 and row 2 to 18.
 */
function windowFrame(canvas: Canvas, height: number): void {
  box(canvas, 1, 1, canvas.width - 2, height, ENAMEL);
  canvas.rect(2, 2, canvas.width - 4, height - 2, GLASS.base);
  canvas.rect(2, 2, canvas.width - 4, 1, GLASS.shade);
}
