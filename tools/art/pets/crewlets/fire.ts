/*
 * Draws the fire crew. The people share GEAR, which is spread into each outfit before the person's
 * own entries and then passed to dressed. The dalmatian is a Pet of its own that combines letter
 * pictures with masks, so that its head, ears and tail can move by single pixels while the sitting
 * body stays put.
 */
import { cycle } from "../../pixels/canvas.ts";
import { dye, oval, type Point, solid, stroke, union } from "../../pixels/masks.ts";
import { CHARCOAL, WHITE } from "../../pixels/palette.ts";
import { halves, stamp, stampCentred } from "../../pixels/stamp.ts";
import type { Pet } from "../beats.ts";
import { drawFace, dressed, type Outfit } from "../figure.ts";
import { boots, fireHelmet, MOUSTACHE, TURNOUT_COAT } from "../wardrobe.ts";

/**
 * Spread first in each outfit, so later entries win: the chief replaces hat and shirt, the rookie
 * also the brim. `satisfies` checks the entries but keeps their exact types.
 */
const GEAR = {
  shirt: "n",
  trousers: "n",
  body: TURNOUT_COAT,
  legs: boots("k"),
  hat: fireHelmet("r"),
  brim: 17,
} satisfies Partial<Outfit>;
/**
 * Both pictures of the water are 7 rows high and end with these 12, so the hose stays still while
 * the jet flickers.
 */
const HOSE =
  "...yy.... ..yyyy... ..yyy.... .sssss... ..ttt.... ..ttt.... ..ttt.... ..ttt.... ..ttt.... ..tttt... ...tttttt ....ttttt";
const BUCKET = "sccccccs rrrrrrrr rrwwwwrr .rrrrrr. .rrrrrr.";

const SITTING = `
  ....wwwwwwwwwwww....
  ....wkkwwwwwwwww....
  ...wwkkwwwwwwwkww...
  ...wwwwwwwwwwwwww...
  ..wwWwwwwWWwwwwWww..
  .wkkWwwwwWWwkkwWwww.
  wwkkWwwwwWWwkkwWwkkw
  wwwwWwkwwWWwwwwWwkkw
  wwwwWwwwwWWwwwwWwwww
  .wwwWwwwwWWwwwwWwww.
  wwwwWwwwwWWwwwwWwwww
  wWww.wWwW..WwWw.wwWw`;

/**
 * The order hides the joins: the tail's root goes under the body, the collar over it, the head
 * next and the helmet last.
 */
const dalmatian: Pet = (canvas, beat) => {
  const { bob, step } = beat;
  // Even steps put the tip at (36, 29), odd ones at (39, 31). Only idle has odd steps, so the tail
  // wags in that mood alone.
  const tip: Point = [cycle([36, 39], step), cycle([29, 31], step)];
  solid(canvas, stroke(1.3, [30, 39], [35, 37], tip), WHITE);
  // Dyed before the body is stamped, so that only the tail's end can turn dark.
  dye(canvas, oval(...tip, 2, 2), WHITE, CHARCOAL);
  stampCentred(canvas, SITTING, 22, 30);
  stampCentred(canvas, halves("rrrrrrr rrrrrrr ......y ......y"), 22, 28 + bob);

  solid(canvas, oval(22, 20 + bob, 9, 7.4, 2.6), WHITE);
  dye(canvas, union(oval(28, 25 + bob, 1.5, 1.2), oval(15, 17 + bob, 1.6, 1.2)), WHITE, CHARCOAL);
  // The face's own mouth is held at a smile because the muzzle is stamped over it next; mouth has
  // to follow the spread to win.
  drawFace(canvas, { ...beat, mouth: "smile" }, 22, 18 + bob);
  stamp(canvas, "..####.. ..####.. #..##..# .##..##.", 18, 21 + bob, { flat: true });
  // The tongue shows when the beat opens the mouth and from step 4 on. In idle that joins steps 2
  // to 7 into one long pant.
  if (beat.mouth === "open" || step > 3) stamp(canvas, "~~ ~~ ~~", 21, 24 + bob, { flat: true });
  for (const side of [-1, 1]) {
    // The ear's root sinks with the head while its tip stays on row 23 and moves outwards: a bob
    // of 1 takes the right tip from 33.5 to 34.5.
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
      grip: [3, 6],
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
