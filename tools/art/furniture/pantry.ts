/*
 * Draws the pantry's appliances and a potted plant. Each piece starts with what lies furthest back
 * and ends with small details, because later strokes cover earlier ones. The plant is the one
 * worked out from points, with its leaves computed from where they start and end.
 */
import { both, dye, oval, type Point, polygon, rows, solid, stroke } from "../pixels/masks.ts";
import { ramp } from "../pixels/palette.ts";
import {
  box,
  CLAY,
  type Drawing,
  ENAMEL,
  GLASS,
  LEAF,
  METAL,
  OAK,
  paint,
  SAGE,
  SLATE,
  thing,
  WALNUT,
} from "./materials.ts";

export const PANTRY = {
  fridge(canvas) {
    // The feet go first, since the body reaches down to row 45 and hides their tops.
    for (const x of [3, 21]) box(canvas, x, 44, 4, 3, SLATE);
    solid(canvas, oval(14, 23, 13, 22, 14), ENAMEL, 2);
    // Three rows make the gap between the doors: shade at 15, outline at 16, light at 17.
    canvas.rect(1, 16, 26, 1, ENAMEL.outline);
    canvas.rect(1, 15, 26, 1, ENAMEL.shade);
    canvas.rect(1, 17, 25, 1, ENAMEL.light);
    thing(canvas, "ss ".repeat(6), 4, 7);
    thing(canvas, "ss ".repeat(11), 4, 21);
    paint(canvas, "C.C.C .CCC. CC.CC .CCC. C.C.C", 17, 6);
    paint(canvas, "...r... yyyryyy yyyyyyy yEEEEEy yyyyyyy yEEEyyy yyyyyyy YYYYYYY", 14, 21);
    paint(canvas, "bb... bb... ...gg ...gg", 11, 32);
    canvas.rect(4, 41, 20, 1, METAL.shade);
  },

  "coffee-machine"(canvas) {
    box(canvas, 2, 22, 20, 9, SAGE);
    paint(canvas, "..Q.. .tQt. .tQt. ..Q.. ..Q.. ..Q..", 10, 24);
    box(canvas, 4, 6, 16, 14, SLATE);
    // The dark recess covers rows 8 to 17. Two paintings of five rows each fill it exactly, from 8
    // and from 13.
    canvas.rect(6, 8, 12, 10, SLATE.outline);
    box(canvas, 3, 1, 18, 6, CLAY);
    paint(canvas, ".**.......... *#**..y.g.ss. ****......ss. .**..........", 5, 2);
    paint(canvas, "ssssss.... .SSSSkkkkk ..dd...... ..dd...... ..dd......", 8, 8);
    paint(canvas, "*eeee*.. ******** ******.* ******** .WWWW...", 8, 13);
    box(canvas, 3, 18, 18, 2, METAL);
    box(canvas, 1, 21, 22, 2, OAK);
  },

  "water-cooler"(canvas) {
    const bottle = oval(12, 9, 8, 8, 5);
    box(canvas, 10, 16, 4, 4, GLASS);
    solid(canvas, bottle, GLASS, 2);
    // This ramp is the glass's own moved up by one tone, so the top of the bottle looks paler.
    dye(canvas, rows(1, 4), GLASS, ramp("", GLASS.base, GLASS.light, GLASS.light));
    for (const y of [8, 12]) canvas.rect(4, y, 16, 1, GLASS.shade);
    paint(canvas, "*.......... *.......... *......*... ........... *....*..... *..........", 6, 5);
    box(canvas, 4, 20, 16, 27, ENAMEL);
    // The panel ends at row 34: the painting takes rows 25 to 32, and the metal the two below.
    canvas.rect(6, 24, 12, 11, SLATE.base);
    canvas.rect(6, 24, 12, 1, SLATE.outline);
    paint(canvas, "ccc..rrr ccc..rrr .s....s. ........ .c...... ***..... ***..... ***.....", 8, 25);
    canvas.rect(6, 33, 12, 2, METAL.base);
    for (const y of [39, 41, 43]) canvas.rect(7, y, 10, 1, ENAMEL.shade);
  },

  plant(canvas) {
    const root: Point = [14, 27];
    const leaves: [from: Point, to: Point][] = [
      [
        [14, 13],
        [14, 1.5],
      ],
      [
        [11, 15],
        [3, 6],
      ],
      [
        [17, 15],
        [25, 5],
      ],
      [
        [11, 23],
        [1.5, 16],
      ],
      [
        [17, 22],
        [26.5, 16],
      ],
      [
        [14, 24],
        [13, 13],
      ],
    ];
    // All stems come before the first blade, so that none crosses a leaf.
    for (const [from] of leaves) solid(canvas, stroke(0.8, root, from), LEAF);
    for (const [from, to] of leaves) {
      const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
      // A point 45% along the leaf, moved sideways by a share of its length. For the leaf from
      // (14, 13) to (14, 1.5) the two sides lie near x 17 and 11, at y 7.8.
      const beside = (by: number): Point => [
        from[0] + dx * 0.45 - dy * by,
        from[1] + dy * 0.45 + dx * by,
      ];
      const blade = polygon(0.9, from, beside(0.26), to, beside(-0.26));
      // The limits keep column 0 and row 0 free for the outline, which lies around the shape.
      solid(
        canvas,
        both(blade, (x, y) => x > 0 && x < 27 && y > 0),
        LEAF,
      );
      dye(
        canvas,
        stroke(0.55, from, [from[0] + dx * 0.7, from[1] + dy * 0.7]),
        LEAF,
        ramp("", LEAF.light, LEAF.light, LEAF.light),
      );
    }
    // The pot comes after the stems, and its rim covers the point where they meet.
    solid(canvas, polygon(0.4, [7, 30], [21, 30], [19, 39], [9, 39]), CLAY, 2);
    box(canvas, 6, 27, 16, 3, CLAY);
    canvas.rect(8, 27, 12, 1, WALNUT.shade);
  },
} satisfies Record<string, Drawing>;
