/*
 * Describes the office crew as outfits for dressed, with no drawing code of its own. Two small
 * functions build the devices whose display changes, so that both pictures share one case and
 * differ only in what is passed in. The cup and the tray of drinks go through steaming instead,
 * and the remaining things are single still pictures.
 */
import { halves } from "../../pixels/stamp.ts";
import { dressed } from "../figure.ts";
import { GLASSES, MOUSTACHE, steaming, suit } from "../wardrobe.ts";

/**
 * The screen is a piece of whole rows, 11 wide, set between the lid's edges and the keyboard. Both
 * pictures must pass the same number of rows, five here, or the laptop would differ in height.
 * They differ only in the fourth row, where two lit pixels come and go.
 */
const laptop = (screen: string) => `.kkkkkkkkk. ${screen} .kkkkkkkkk. sssssssssss sSsSsSsSsSs`;
/**
 * Takes exactly seven characters, which the k on either side brings to the nine of the other rows.
 * They are used for two rows, so the digits stand two pixels high: "lGlGlGl" gives klGlGlGlk
 * twice.
 */
const calculator = (digits: string) =>
  `kkkkkkkkk k${digits}k k${digits}k kkkkkkkkk kwkwkwkok kkkkkkkkk kwkwkwkok kkkkkkkkk kwkwkwkrk kkkkkkkkk`;

/**
 * Symmetrical clothes are given as left halves and mirrored; the headset of it-support is written
 * out in full because its microphone hangs on one side only. Things that stand on the floor share
 * row 41 as their place, whatever their height. The receptionist's desk is one picture with the
 * lamp-like bell on top, and each of its rows is 38 wide. The repeated rows have to add up to that
 * too: 38 letters for the top, or 36 with a dot at each end. A change to the desk's width
 * therefore touches every row.
 */
export const OFFICE = {
  boss: dressed({
    skin: "fair",
    hair: "grey",
    cut: "bald",
    face: MOUSTACHE,
    shirt: "n",
    trousers: "n",
    body: suit("r"),
    tool: {
      grip: [-1, 1],
      at: [33, 32],
      art: steaming("wwwwwww.. wwwrwwwww wwrrwww.w wwwrwww.w wwrrrwwww wwwwwww.."),
    },
    other: {
      at: [8, 33],
      grip: [6, 8],
      art: "....eeee.... ...e....e... dddddddddddd dddddddddddd DDyDDDDDDyDD ddyddddddydd dddddddddddd dddddddddddd",
    },
  }),

  accountant: dressed({
    skin: "tan",
    hair: "grey",
    face: GLASSES,
    showsHair: true,
    hat: halves("..GGGGGGGGG .gggggggggg ggglggggggg"),
    brim: 16,
    shirt: "w",
    trousers: "e",
    body: halves(".mrmmk mmrmmk mmrmmk mmrmmk mmrmmk mmymmm eeeeey uuuuuu uuuuuu"),
    tool: { grip: [0, -1], art: [calculator("lllllGl"), calculator("lGlGlGl")] },
    beside: {
      at: [1, 41],
      art: "...ggg... ..g.g.... ...ggg... ....g.g.. ...ggg... ......... ......... .yyyyy... .YYYYY... .yyyyy... .YYYYY... .yyyyyyyy .YYYYYYYY .yyyyyyyy .YYYYYYYY",
    },
  }),

  intern: dressed({
    skin: "brown",
    hair: "black",
    hat: "....h..h.. .h.hh.hh.h hhhhhhhhhh",
    brim: 10,
    showsHair: true,
    shirt: "c",
    trousers: "d",
    body: halves(".mmrww mmmrmw mmmmrm mmmmmr mmmwww mmmwkk mmmwww uuuuuu uuuuuu"),
    tool: {
      at: [37, 35],
      grip: [5, -2],
      art: steaming(
        "...eeeee... ...wwwww... ...ggggg... ....www.... eeeee.eeeee wwwww.wwwww ggggg.ggggg .www...www. ddddddddddd",
      ),
    },
    other: {
      at: [8, 36],
      grip: [6, -2],
      art: "..wwwwwwww ..WWWWWWWW .yyyyyyyy. .wwwwwwww. .WWWWWWWW. wwwwwwwww. bbbbbbbbb. .wwwwwwwww .WWWWWWWWW .wwwwwwww. rrrrrrrrr. wwwwwwwww. WWWWWWWWW. .wwwwwwwww .WWWWWWWWW",
    },
  }),

  "it-support": dressed({
    skin: "tan",
    hair: "brown",
    hat: `
      .......ssssssssss.......
      .....sss........sss.....
      ....ss............ss....
      ...ss..............ss...
      ..ss................ss..
      ..s..................s..
      ..s..................s..
      ..s..................s..
      .oos................soo.
      ooos................sooo
      ooos................sooo
      ooos................sooo
      .oos................soo.
      ..s.....................
      ..ss....................
      ...sssoo................`,
    brim: 24,
    showsHair: true,
    shirt: "b",
    trousers: "k",
    body: halves(".MMMMM mmmwmm mmmwmm mmmwmm mmmmmm mmMMMM mMmmmm mmmmmm MMMMMM"),
    tool: {
      at: [36, 37],
      grip: [4, -2],
      art: [
        laptop(".k#######k. .k#l#####k. .k##l####k. .k#l##ll#k. .k#######k."),
        laptop(".k#######k. .k#l#####k. .k##l####k. .k#l#####k. .k#######k."),
      ],
    },
    other: {
      at: [8, 34],
      grip: [3, 2],
      art: "ss..ss ss..ss ssssss .ssss. ..ss.. ..ss.. ..ss.. ..ss.. ..ss.. ..ss.. ..ss..",
    },
  }),

  receptionist: dressed({
    skin: "fair",
    hair: "fair",
    cut: "long",
    hat: halves("..hh .hhh hhhh hhhh .vvv"),
    brim: 9,
    showsHair: true,
    shirt: "v",
    trousers: "k",
    body: suit("w"),
    tool: {
      at: [34, 24],
      grip: [3, 5],
      art: "rrrr. rrrrr rrrrr ...rr ...rr ...rr ...rr ...rr rrrrr rrrrr rrrr.",
    },
    beside: {
      at: [3, 41],
      art: `
        .....k................................
        ...yyyyy..............................
        ..y*yyyyy.............................
        ..yyyyyyy.............................
        .kkkkkkkkk............................
        ${"d".repeat(38)} ${"D".repeat(38)}
        .tttttttttttttbbbbbbbbbbttttttttttttt.
        .tttttttttttttbwwwbwwwwbttttttttttttt.
        .tttttttttttttbbbbbbbbbbttttttttttttt.
        .${"t".repeat(36)}. .${"d".repeat(36)}.`,
    },
  }),
};
