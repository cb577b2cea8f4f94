/*
 * Draws the police crewlet and gives it out as a table from pet name to drawing function. The pets
 * that stand are plain data for `dressed`, which adds the movement of each beat. The motorcycle
 * cop rides in profile, so he has his own function, which calls the figure's body, arm, hand and
 * head helpers with its own coordinates. In both ways the order of the calls is the order of the
 * layers, since later stamps cover earlier ones.
 */
import { cycle } from "../../pixels/canvas.ts";
import { oval, solid } from "../../pixels/masks.ts";
import { CHARCOAL, STEEL } from "../../pixels/palette.ts";
import { halves, stamp } from "../../pixels/stamp.ts";
import type { Pet } from "../beats.ts";
import { drawArm, drawBody, drawHand, drawHead, dressed, type Person } from "../figure.ts";
import { cap, MOUSTACHE, PEAKED_CAP, POLICE_SHIRT, SHADES } from "../wardrobe.ts";

/**
 * Both arguments must be two letters wide: they fill columns in the middle or at the end of
 * 12-column rows, and another length would shift or stretch those rows.
 */
const dog = (tongue: string, tail: string) => `
  .k....k.....
  .kk..kk.....
  .kdddkd.....
  .dddddd.....
  .d#dd#d.....
  .ddkkdd.....
  .dk##kd.....
  ..k${tongue}k......
  ..r${tongue}rr.....
  ..ddddkk..${tail}
  ..dttdkkk.${tail}
  ..dttdkkkkk.
  ..ddddkddd..
  ..dDDddddd..
  .ddDdddddd..`;

/**
 * A `Person`, not an `Outfit`, because the rider never goes through `dressed`. The brim counts for
 * a head whose top is row 12. `drawHead` moves it along with the head, so with the top at 7 the
 * hat ends in row 7 - 12 + 19 = 14.
 */
const RIDER: Person = {
  skin: "tan",
  hair: "brown",
  face: SHADES,
  hat: halves(
    ".....wwwww ...wwwwwww ..wwwwwwyy .wwwwwwwyy .wwwwwwwwy nnnnnnnnnn wwkkkkkkkk ww........ ww........ ww........",
  ),
  brim: 19,
  shirt: "b",
  trousers: "n",
  body: POLICE_SHIRT,
};

const MOTORCYCLE = `
  ...........................cc.......
  ...........................ccc......
  ..........................kkcc......
  ...........................swwww....
  wwwwww.....................wwwwyy...
  wnnnnw...............wwwwwwwwwwyy...
  wwwwwwkkkkkkkkkkkkkwwwwywwwwwww.....
  .wwwwwwwwwwwwwwwwwwnnnyyynnnss......
  .nnnnnnnnnnwwwwwwwwwwwwywww.ss......
  .............sSsSsSsSkkkk....ss.....
  .............sSsSsSsSkkk.....ss.....
  ....ssssssssssssssssskk.......s.....`;

/**
 * Reads `beat.step` for the ride and hands the beat on to the head for eyes and mouth; `bob` and
 * `lift` have no effect here.
 */
const motorcycleCop: Pet = (canvas, beat) => {
  // Steps 0, 1, 2, 3 give 0, 1, 0, 1. Every part above the wheels must add this, or it would come
  // loose from the rest.
  const shake = beat.step % 2;
  // The wheels leave out the shake, so they stay on the ground while the machine jolts above them.
  for (const x of [10, 35]) {
    solid(canvas, oval(x, 37, 5.2, 5.2), CHARCOAL);
    solid(canvas, oval(x, 37, 2.2, 2.2), STEEL);
  }
  // The body comes before the machine. Its nine rows end in row 30, just above the black seat,
  // which is the stamp's seventh row and so lies in row 31.
  drawBody(canvas, RIDER, 18, 22 + shake);
  stamp(canvas, MOTORCYCLE, 4, 25 + shake);
  // The shift by one holds each colour for two steps: steps 0 and 1 show red, 2 and 3 blue.
  stamp(
    canvas,
    cycle([".rr. r*rr rrrr .ss. .ss.", ".bb. b*bb bbbb .ss. .ss."], beat.step >> 1),
    4,
    23 + shake,
  );
  // The near leg, stamped after the machine so that it hangs over its side.
  stamp(canvas, "nnnnnnn nnnnnnn ....nnn ....kkk ....kkk ....kkkkk", 15, 30 + shake);
  drawArm(canvas, RIDER, [21, 24 + shake], [28, 27 + shake]);
  drawHand(canvas, RIDER, [29, 27 + shake]);
  drawHead(canvas, RIDER, beat, 19, 7 + shake, 1);
};

/**
 * The keys must be names in `PetKind`, as `PETS` in pets.ts is built from them. A grip is counted
 * from the art's lower left corner: the officer's hand at [37, 34] with grip [4, 1] puts the
 * 14-row sign at column 33 and in rows 22 to 35, so its stick, in column 4, runs through the hand.
 */
export const POLICE = {
  "police-officer": dressed({
    skin: "brown",
    hair: "black",
    hat: PEAKED_CAP,
    brim: 16,
    shirt: "b",
    trousers: "n",
    body: POLICE_SHIRT,
    tool: {
      at: [37, 34],
      grip: [4, 1],
      art: "..rrrrr.. .rrrrrrr. rrrrrrrrr r*******r r*******r rrrrrrrrr .rrrrrrr. ..rrrrr.. ....s.... ....s.... ....s.... ....s.... ....s.... ....s....",
    },
  }),

  detective: dressed({
    skin: "fair",
    hair: "brown",
    face: MOUSTACHE,
    hat: halves(
      "......eeee.. .....eeeeeEE .....eeeeeee .....eeeeeee .....kkkkkkk ee...kkkkkkk eeeeeeeeeeee ..eeeeeeeeee",
    ),
    shirt: "d",
    trousers: "k",
    body: halves("ttmmwk mttmwk mmttmk mmmttm mmemmM mmmmmM eeeeey mmemmM mmmmmM mmmmmM mmmmm."),
    tool: {
      at: [35, 34],
      grip: [2, 1],
      art: "...yyyy... ..yccccy.. .yc**cccy. .yc*ccccy. .yccccccy. .yccccccy. ..yccccy.. ...yyyy... ...ee..... ..ee...... ..ee...... .ee....... .ee.......",
    },
  }),

  "k9-handler": dressed({
    skin: "fair",
    hair: "red",
    cut: "long",
    hat: cap("n"),
    shirt: "b",
    trousers: "n",
    body: POLICE_SHIRT,
    tool: { at: [32, 31] },
    other: {
      at: [8, 32],
      grip: [2, 4],
      art: "ww.ww wwwww .www. .www. .www. .www. .www. wwwww ww.ww",
    },
    beside: { at: [31, 41], art: [dog("kk", "k."), dog("pp", ".k")] },
  }),

  swat: dressed({
    skin: "tan",
    hair: "black",
    face: halves("ccc...... cccc..ccc cccc..ccc cccc..ccc kkkkkkkkk kkkkkkkkk .kkkkkKKK ..kkkkkkk"),
    hat: halves(
      "......kkkkk ....kkkkkkk ...kkkkkkss ..kkkkkkkss .kkkkkkkkkk .kkkkkkkkkk .kkkkkkkkkk kkknnnnnnnn kkk........ kkk........ kkk........ kkk........",
    ),
    brim: 21,
    shirt: "n",
    trousers: "n",
    body: halves(".mkkmm mmkkkk mkkwww mkkkkk mkKKkK mkKKkK mkkkkk sssssk uuuuuu"),
    tool: { at: [33, 33], grip: [0, 3], art: "kk kk kk kk kk kk kk kk kk kk kk kk kk kk" },
    other: { at: [13, 34] },
    beside: {
      at: [1, 41],
      art: `
        .kkkkkkkkkkkkkkk.
        kkkkkkkkkkkkkkkkk
        kkkc*ccccccccckkk
        kkkccccccccccckkk
        kkkkkkkkkkkkkkkkk
        kkkkkkkkkkkkkkkkk
        k**k*kkk*kk*kk***
        k*kk*kkk*k*k*kk*k
        k**k*k*k*k***kk*k
        kk*k*k*k*k*k*kk*k
        k**kk*k*kk*k*kk*k
        kkkkkkkkkkkkkkkkk
        kkkkkkkkkkkkkkkkk
        kyykkyykkyykkyykk
        kkkkkkkkkkkkkkkkk
        .kkkkkkkkkkkkkkk.`,
    },
  }),

  "motorcycle-cop": motorcycleCop,
};
