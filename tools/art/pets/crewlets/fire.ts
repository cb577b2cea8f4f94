import { cycle } from "../../pixels/canvas.ts";
import { dye, oval, type Point, solid, stroke, union } from "../../pixels/masks.ts";
import { CHARCOAL, WHITE } from "../../pixels/palette.ts";
import { halves, stamp, stampCentred } from "../../pixels/stamp.ts";
import type { Pet } from "../beats.ts";
import { drawFace, dressed, type Outfit } from "../figure.ts";
import { boots, fireHelmet, MOUSTACHE, TURNOUT_COAT } from "../wardrobe.ts";

const GEAR = {
  shirt: "n",
  trousers: "n",
  body: TURNOUT_COAT,
  legs: boots("k"),
  hat: fireHelmet("r"),
  brim: 17,
} satisfies Partial<Outfit>;
const HOSE =
  "...yy.... ..yyy.... ..yyy.... ..ss..... ..tt..... ..tt..... ..tt..... ..tt..... ...tt.... ....ttttt";
const BUCKET = "sccccccs rrrrrrrr rrwwwwrr .rrrrrr. .rrrrrr.";

const SPOTS: readonly (readonly [...Point, size: number])[] = [
  [17, 34, 1.6],
  [27, 32, 1.3],
  [13, 38, 1.5],
  [30, 37, 1.7],
  [25, 38, 1.1],
  [19, 39, 1.1],
];

const dalmatian: Pet = (canvas, beat) => {
  const { bob, step } = beat;
  const tip: Point = [cycle([36, 39], step), cycle([29, 31], step)];
  solid(canvas, stroke(1.3, [30, 39], [35, 37], tip), WHITE);
  dye(canvas, oval(...tip, 2, 2), WHITE, CHARCOAL);
  solid(canvas, union(oval(14, 38, 4.5, 4), oval(30, 38, 4.5, 4)), WHITE);
  solid(canvas, oval(22, 34, 7, 8, 3), WHITE);
  for (const x of [19, 25])
    solid(canvas, union(stroke(1.6, [x, 36], [x, 40]), oval(x, 41, 2.5, 1.2)), WHITE);
  canvas.rect(16, 33, 12, 2, WHITE.base);
  for (const [x, y, size] of SPOTS) dye(canvas, oval(x, y, size, size), WHITE, CHARCOAL);
  stampCentred(canvas, halves("rrrrrrr rrrrrrr .....yy .....yy"), 22, 28 + bob);

  solid(canvas, oval(22, 20 + bob, 9, 7.4, 2.6), WHITE);
  dye(canvas, union(oval(28, 25 + bob, 1.5, 1.2), oval(15, 17 + bob, 1.6, 1.2)), WHITE, CHARCOAL);
  drawFace(canvas, { ...beat, mouth: "smile" }, 22, 18 + bob);
  stamp(canvas, "..####.. ..####.. #..##..# .##..##.", 18, 21 + bob, { flat: true });
  if (beat.mouth === "open" || step > 3) stamp(canvas, "~~ ~~ ~~", 21, 24 + bob, { flat: true });
  for (const side of [-1, 1]) {
    solid(canvas, stroke(2.4, [22 + side * 9, 16 + bob], [22 + side * (11.5 + bob), 23]), CHARCOAL);
  }
  stampCentred(canvas, fireHelmet("r"), 22, 6 + bob);
};

export const FIRE = {
  firefighter: dressed({
    ...GEAR,
    skin: "tan",
    hair: "brown",
    tool: {
      grip: [2, 5],
      art: [
        `......cc. .....c*cc ....ccc.c ....cc... ....cc..c ...cc.... ...cc.... ${HOSE}`,
        `.....cc.. ....cc*cc ....cc... ....cc..c ...ccc... ...cc...c ...cc.... ${HOSE}`,
      ],
    },
    beside: { at: [2, 41], art: halves("...r ..rr .rrr RRRR .rrr srrs srrs .rrr .rrr .rrr rrrr") },
  }),

  "fire-chief": dressed({
    ...GEAR,
    skin: "fair",
    hair: "grey",
    face: MOUSTACHE,
    hat: fireHelmet("w"),
    shirt: "r",
    tool: {
      at: [36, 33],
      grip: [3, 5],
      art: `.......r* ..rrr.rr* rrrrrrrr* rrrrrrrr* ..rrr.rr* ...dd..r* ${"...dd.... ".repeat(14)}`,
    },
  }),

  "ladder-firefighter": dressed({
    ...GEAR,
    skin: "brown",
    hair: "black",
    tool: {
      at: [33, 32],
      grip: [-1, 9],
      art: `${"ss.....ss sssssssss ss.....ss ss.....ss ss.....ss ".repeat(7)} ss.....ss`,
    },
  }),

  "rookie-firefighter": dressed({
    ...GEAR,
    skin: "fair",
    hair: "red",
    hat: fireHelmet("y"),
    brim: 18,
    shirt: "o",
    tool: {
      at: [36, 29],
      grip: [1, 11],
      art: "kkkkkk.. ..ss..k. ..ss...k .rrrr..k rrrrrr.k r*rrrr.k rwwwwr.k rwoowrkk rwwwwrkk rrrrrr.. rrrrrr.. rrrrrr..",
    },
    other: {
      at: [8, 33],
      grip: [4, 7],
      art: [`..ssss.. .s....s. s..cc..s ${BUCKET}`, `..ssss.. .s....s. sc....cs ${BUCKET}`],
    },
  }),

  "fire-dalmatian": dalmatian,
};
