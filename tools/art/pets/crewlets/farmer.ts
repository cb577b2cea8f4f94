/*
 * Draws the farm crew as small letter pictures, in which a space or line break ends a row and a
 * dot leaves a pixel empty. Most members are outfits handed to dressed, which makes a Pet of them;
 * the scarecrow has no ordinary figure and paints itself layer by layer. Movement comes from the
 * beat, either as a number that shifts a part or as a choice between pictures of the same thing.
 */
import { cycle } from "../../pixels/canvas.ts";
import { oval, solid } from "../../pixels/masks.ts";
import { CREAM } from "../../pixels/palette.ts";
import { halves, stamp, stampCentred } from "../../pixels/stamp.ts";
import type { Pet } from "../beats.ts";
import { drawFace, dressed, place } from "../figure.ts";
import { apron, boots, DUNGAREES, STRAW_HAT } from "../wardrobe.ts";

/**
 * The left half only, with the middle of the hive at the end of each row; halves adds the other
 * side.
 */
const HIVE = halves("...yy ..yyy .YYYY .yyyy yyyyy YYYYY yyyyy yyyy# YYY## ddddd");
const BEE = ".w.w. y#y#y y#y#y";
/**
 * The ears' row is the only one that differs between the cow's two pictures. It must be 12
 * characters wide like the rest, or the head shifts against the body.
 */
const cow = (ears: string) => `
  ..t......t..
  ..twwwwkkt..
  ${ears}
  ..w#ww*#kk..
  ..w#ww##kw..
  ..wwwwwwww..
  .pppppppppp.
  .ppRppppRpp.
  ..pppppppp..
  ..kkwyywww..
  ..kwwyywkk..
  ..wwwwwwkk..
  ..ww....ww..
  ..kk....kk..`;

/**
 * Painted from back to front: post, coat, straw hair, head, face, nose and hat, then the crow. The
 * post and coat stay at column 22.
 */
const scarecrow: Pet = (canvas, beat) => {
  // Idle counts steps 0 to 7 and so swings both ways. Working and done only reach steps 0 and 2,
  // which give 0 and 1, and the moods that stay at step 0 hold the head still.
  const sway = cycle([0, 0, 1, 1, 0, 0, -1, -1], beat.step);
  stamp(canvas, `${"....dd.... ".repeat(7)} .g.gddg.g. gggggggggg`, 17, 33);
  const coat = `
    y..rrrrrrrrrrrrrrrrrrrrrrrrrrrrrr..y
    .yyrrRrrbbrrrrrrrrRrrrrrrrrRrrrrryy.
    yyyrrRrrbbrrrrrrrrRkrrrrrrrRrrrrryyy
    .y.rrrrrrrrrrrrrrrRrrggrrrrrrrrrr.y.
    y...........rrrrrrRkrggr...........y
    ............tttttttttttt............
    ............rrrrrrRrrrrr............
    ............yryyrryyryyy............
    ...........y..y.y.yy.y..y...........`;
  stampCentred(canvas, coat, 22, 27);
  // Hair, head, face, nose and hat share this column, so they move as one; a part left at 22 would
  // slide off the head.
  const x = 22 + sway;
  stampCentred(canvas, halves("..yyy....... yyyy........ ..yy........ .yy........."), x, 16);
  solid(canvas, oval(x, 19, 8.5, 7, 2.6), CREAM);
  drawFace(canvas, beat, x, 18);
  stampCentred(canvas, "oo OO", x, 20, { flat: true });
  stampCentred(
    canvas,
    `
    ............eeee........
    ..........eeeee.ee......
    .........eeeeee.........
    ........eebbeeee........
    .......eeebbeeeee.......
    ......eeeeeeeeeeee......
    ......oooooooooooo......
    ..eeeeeeeeeeeeeeeeeeee..
    eeee.eeeeeeeeeeeeeee.eee`,
    x,
    7,
  );
  const crow = [
    "..kkk.. yyk*k.. ..kkkk. ..kkkkk ...kkkk ...y...",
    "..kkk.k yyk*kkk ..kkkkk ..kkkk. ...kkk. ...y...",
  ] as const;
  // The shift halves the lift and drops the rest: a lift of 0 or 1 leaves the crow in place, 2 or
  // 3 raises it by one row.
  place(canvas, { art: crow, at: [35, 26 - (beat.lift >> 1)] }, beat);
};

/**
 * Where a tool has two pictures, the part that stays still fills the same rows counted from the
 * bottom. The beekeeper's crate is the last six rows of both, while the bee is three columns
 * further left and two rows higher in the second. The hive works alike with 4 and 6 empty rows.
 * Repeated pieces bring their own space, so two spaces may follow each other and must not count as
 * a row.
 */
export const FARMER = {
  farmer: dressed({
    skin: "tan",
    hair: "brown",
    hat: STRAW_HAT,
    shirt: "r",
    trousers: "b",
    legs: boots("e"),
    body: DUNGAREES,
    tool: {
      at: [38, 32],
      grip: [3, 9],
      art: `${"s..s..s ".repeat(5)} sssssss ..sss.. ${"...d... ".repeat(18)}`,
    },
    other: {
      at: [8, 32],
      grip: [2, 8],
      art: "g.g.g .ggg. ..g.. ..g.. ..g.. ooooo oOooo ooooo .ooO. .ooo. .ooo. ..o..",
    },
  }),

  "dairy-farmer": dressed({
    skin: "fair",
    hair: "fair",
    cut: "long",
    hat: halves(".....bbbbb ...bbwbbbb ..bbbbbbwb .bbwbbbbbb .bbbbbwbbb"),
    brim: 14,
    shirt: "w",
    trousers: "g",
    legs: boots("k"),
    body: DUNGAREES,
    tool: {
      at: [33, 33],
      grip: [-1, 7],
      art: "..sssss.. ...SSS... s..sss..s .sssssss. s*sssssss bbbbbbbbb bwwwwwwwb bbbbbbbbb s*sssssss s*sssssss sssssssss SSSSSSSSS",
    },
    other: { at: [14, 32] },
    beside: { at: [1, 41], art: [cow("kkwwwwkkkkkk"), cow(".kwwwwkkkkk.")] },
  }),

  "fruit-picker": dressed({
    skin: "brown",
    hair: "black",
    cut: "long",
    hat: halves(
      "........ttttt .......tttttt ......ttttttt ......ggggggg ..ttttttttttt ttttttttttttt",
    ),
    shirt: "y",
    trousers: "b",
    body: apron("g"),
    tool: {
      at: [37, 30],
      grip: [3, -2],
      art: "...egg. ...e... .rrrrr. r*rrrrr rrrrrrr rrrrrrr .rr.rr.",
    },
    other: {
      at: [8, 30],
      grip: [7, 11],
      art: "....ddddd.... ...d.....d... ..d...g...d.. ..d.rrr.g.d.. .rrrr*rlllrr. r*rrrrRl*lr*r rrrRrrRlllrrr ddddddddddddd .dDdDdDdDdDd. .DdDdDdDdDdD. ..dDdDdDdDd..",
    },
  }),

  beekeeper: dressed({
    skin: "tan",
    hair: "brown",
    hat: halves(
      ".......wwwww ......wwwwww .....wwwwwww .....yyyyyyy wwwwwwwwwwww .SsSsSsSsSsS .sS......... .Ss......... .sS......... .Ss......... .sS......... .Ss......... .sS......... .Ss......... .sSs........ ..sSsS...... ...wwwwwwwww",
    ),
    brim: 26,
    shirt: "w",
    trousers: "w",
    legs: boots("y"),
    body: halves(".mmmmS mmmmmS mMMMmS mmmmmS mmmmmS mmmmmS yyyyyk mmmmmm mmmmmm"),
    tool: {
      grip: [0, 0],
      art: [
        `...${BEE.replaceAll(" ", " ...")} ........ ........ ........ dddddddd dyoyoyod doyoyoyd dyoyoyod doyoyoyd dddddddd`,
        `${BEE} ........ ........ ........ ........ ........ dddddddd dyoyoyod doyoyoyd dyoyoyod doyoyoyd dddddddd`,
      ],
    },
    beside: {
      at: [1, 41],
      art: [`${BEE} ${". ".repeat(4)} ${HIVE}`, `${BEE} ${". ".repeat(6)} ${HIVE}`],
    },
  }),

  scarecrow,
};
