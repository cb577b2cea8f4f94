/*
 * Draws the gym crew. Three members are outfits for dressed, built on the shared athlete clothes.
 * The sled pusher and the rower are seen from the side, so they place legs, body, arm, hand and
 * head themselves with the figure's single parts. Those two work out their joints from beat.step,
 * and the order of the calls decides what covers what.
 */
import { cycle } from "../../pixels/canvas.ts";
import { solid, stroke } from "../../pixels/masks.ts";
import { STEEL } from "../../pixels/palette.ts";
import { SWEAT } from "../../pixels/signs.ts";
import { halves, stamp } from "../../pixels/stamp.ts";
import type { Pet } from "../beats.ts";
import {
  drawArm,
  drawBody,
  drawHand,
  drawHead,
  drawLeg,
  dressed,
  type Person,
  place,
} from "../figure.ts";
import { MOUSTACHE, SHORTS, SINGLET, sweatband } from "../wardrobe.ts";

/**
 * `as const` keeps letters such as "f" as exact types, so the result fits both a Person and an
 * outfit. Members spread it first and then add or replace entries.
 */
const athlete = (skin: Person["skin"], hair: Person["hair"], shirt: string, band: string) =>
  ({
    skin,
    hair,
    shirt,
    sleeves: "f",
    trousers: "n",
    hat: sweatband(band),
    brim: 16,
    showsHair: true,
    body: SINGLET,
    legs: SHORTS,
  }) as const;

/**
 * The wall-baller's four pictures put 0, 5, 8 and 3 empty rows under these ten, which lifts the
 * ball and lets it fall again.
 */
const BALL =
  "...rrrr... .rrrrrrrr. .r**rrrrr. rr*rrrrrrr krrrrrrrRk kkkrrrRkkk rkkkkkkkkR .rrkkkkRR. .rrrrRRRR. ...RRRR...";

const PUSHER: Person = {
  ...athlete("brown", "black", "o", "w"),
  body: "....mmmmmm ...mmmmmmm ..mmmmmmmm ..wwmmmmm. .mmmwwmm.. uuummmw... uuuuum.... uuuuu.....",
};

const sledPusher: Pet = (canvas, beat) => {
  // True for steps 0 and 1, false for 2 and 3. Working and done use steps 0 and 2, so even two
  // frames show both strides.
  const stride = beat.step % 4 < 2;
  drawLeg(canvas, PUSHER, [12, 33], stride ? [16, 36] : [9, 37], stride ? [14, 40] : [4, 40]);
  // Drawn second, this leg covers the other one and takes the opposite pose: its foot is at column
  // 4 when the first is at 14.
  drawLeg(canvas, PUSHER, [11, 33], stride ? [8, 37] : [16, 36], stride ? [4, 40] : [13, 40]);
  drawBody(canvas, PUSHER, 14, 26 + beat.bob);
  const sled = `
    ${"ss.............. ".repeat(5)}
    ss......ss......
    ss......ss......
    ss...yyyyyyyy...
    ss...YYYYYYYY...
    ss..bbbbbbbbbb..
    ss..BBBBBBBBBB..
    ss.rrrrrrrrrrrr.
    ss.RRRRRRRRRRRR.
    sssssssssssssss.
    .ss.........ss.s
    sssssssssssssss.`;
  stamp(canvas, sled, 27, 26);
  // The shoulder sinks with the body but the hand keeps its place on the sled's post, which must
  // be stamped earlier for the hand to cover it.
  drawArm(canvas, PUSHER, [17, 29 + beat.bob], [26, 30]);
  drawHand(canvas, PUSHER, [27, 30]);
  drawHead(canvas, PUSHER, beat, 16, 11 + beat.bob, 1);
  // The drop moves one column and two rows per step, from (29, 10) to (32, 16), and then starts
  // again.
  stamp(canvas, SWEAT, 29 + (beat.step % 4), 10 + (beat.step % 4) * 2);
};

const ROWER: Person = {
  ...athlete("fair", "red", "q", "y"),
  body: ".mmmmmm. mmmmmmmm mmmmmmmm wwwwwwww mmmmmmmm uuuuuuuu uuuuuuuu",
};
/**
 * Takes the six middle rows, each 10 wide; the rim and feet are the same in both pictures, so only
 * the blades seem to turn.
 */
const fan = (blades: string) =>
  `...kkkk... .kkkkkkkk. ${blades} .kkkkkkkk. ...kkkk... ...s..s... ..ss..ss..`;

const rower: Pet = (canvas, beat) => {
  // How far the seat has rolled towards the fan, 0 to 6 columns; seat, knee, hand and head all
  // follow from it.
  const slide = cycle([0, 2, 4, 6, 6, 4, 1, 0], beat.step);
  const seat = 11 + slide;
  stamp(canvas, `${"s".repeat(33)} ${"S".repeat(33)} .kk kkkk`, 2, 38);
  stamp(canvas, "kkkkk klllk klllk kkkkk ..s.. ..s.. ..s..", 35, 23);
  const blades = [
    ".kkksskkk. kkkksskkkk kssskksssk kssskksssk kkkksskkkk .kkksskkk.",
    ".ksskkssk. kkssskssk. kkkksskkkk kkkksskkkk kkssksssk. .ksskkssk.",
  ] as const;
  place(canvas, { art: [fan(blades[0]), fan(blades[1])], at: [33, 41] }, beat);
  stamp(canvas, "kkkkkkkk kkkkkkkk", seat - 4, 35);
  drawBody(canvas, ROWER, seat, 27);
  // The knee is halfway between hip and foot and rises as they close up: a slide of 0 puts it at
  // (20, 33), 6 at (23, 28.8).
  drawLeg(canvas, ROWER, [seat + 1, 33], [(seat + 29) / 2, 33 - slide * 0.7], [28, 35]);
  // Slide counts twice, through seat and by itself, so the hand travels from column 16 to 28 while
  // the seat moves only 6.
  const hand = [seat + 5 + slide, 29] as const;
  solid(canvas, stroke(0.6, [hand[0], 29.5], [34, 32.5]), STEEL);
  drawArm(canvas, ROWER, [seat, 29], hand);
  drawHand(canvas, ROWER, hand);
  // The shift drops the remainder of a division by 4, so the head leans one column forward from a
  // slide of 4.
  drawHead(canvas, ROWER, beat, seat + (slide >> 2), 12, 1);
};

/**
 * The wall behind the wall-baller is seven rows with the target and then one six-row pattern of
 * bricks five times, 37 rows in all.
 */
export const GYM = {
  "sled-pusher": sledPusher,

  "wall-baller": dressed({
    ...athlete("tan", "black", "v", "p"),
    cut: "long",
    behind: {
      at: [33, 41],
      art: `sssSssssSs sssbbbbsSs SSbwwwwbSS sbwwrrwwbs sbwwrrwwbs ssbwwwwbss SSSbbbbSSS ${"sssSssssSs sssSssssSs SSSSSSSSSS sSssssSsss sSssssSsss SSSSSSSSSS ".repeat(5)}`,
    },
    tool: {
      at: [35, 33],
      grip: [4, -2],
      art: [
        BALL,
        `${BALL} ${". ".repeat(5)}`,
        `${BALL} ${". ".repeat(8)}`,
        `${BALL} ${". ".repeat(3)}`,
      ],
    },
  }),

  rower,

  "kettlebell-athlete": dressed({
    ...athlete("fair", "fair", "p", "q"),
    cut: "long",
    tool: {
      at: [37, 30],
      grip: [5, 11],
      art: halves("..sss .ss.. .s... .s... ..kkk .kkkk kkkkk kkkww kkkkk kkkkk .kkkk ..kkk"),
    },
    beside: { at: [2, 41], art: halves(".sss .s.. .s.. .ooo oooo oooo oooo .ooo") },
  }),

  weightlifter: dressed({
    ...athlete("tan", "brown", "r", "w"),

    face: MOUSTACHE,
    twoHanded: true,
    other: { at: [13, 34] },
    tool: {
      at: [30, 34],
      grip: [29, 6],
      art: halves(
        `.....bbb ..yyybbb ${"..yyYbbb ".repeat(3)} ssyyYbbbsssssssssssss SSyyYbbbSSSSSSSSSSSSS ${"..yyYbbb ".repeat(3)} ..yyybbb .....bbb`,
      ),
    },
  }),
};
