/*
 * Describes the kitchen crew purely as data: each entry is an outfit that dressed turns into a
 * pet, with no drawing code of its own. Pieces that occur in several pictures of one tool are
 * constants, so that a tossed egg or drifting suds can change while the pan or plate stays the
 * same.
 */
import { halves } from "../../pixels/stamp.ts";
import { dressed } from "../figure.ts";
import { apron, boots, MOUSTACHE } from "../wardrobe.ts";

/**
 * Ends each of the sous-chef's four pictures, so the pan fills the same last three rows however
 * high the egg flies.
 */
const PAN = "...kssssssk eeekkkkkkkk ....kkkkkk.";
/**
 * One empty row as wide as the pan. The space at its end is part of it: without it, repeat would
 * join the rows into a single long one.
 */
const AIR = "........... ";
/**
 * The suds above these nine rows differ in height, 6 rows in one picture and 7 in the other. The
 * plate therefore comes last in both, where it keeps its rows counted from the bottom.
 */
const PLATE =
  "...wwww... .wwbbbbww. .wbwwwwbw. wbww*wwwbw wbw*wwwwbw wbwwwwwwbw .wbwwwwbw. .wwbbbbww. ...wwww...";

/**
 * The sous-chef's pictures form a toss: the egg has 0, 4, 7 and then 2 empty rows below it, lies
 * upside down at the highest point and stands on edge on the way back. A list of pictures animates
 * a tool, a single string leaves it still. Art passed through halves holds only the left side,
 * with the middle at the end of each row. The sushi chef's headband is written out in full because
 * its knot is on one side only, which mirroring would double. Later rows of a picture are lower
 * ones, so new parts above a tool go in front of its string.
 */
export const KITCHEN = {
  "sous-chef": dressed({
    skin: "fair",
    hair: "brown",
    face: MOUSTACHE,
    hat: halves(
      "....www.ww ..wwwwwwww .wwwwwwwww .wwwwwwwww .wwwwwwwww ..wwWwwWww ...wWwwWww ...wWwwWww ...wWwwWww ..WWWWWWWW ..wwwwwwww ..wwwwwwww",
    ),
    shirt: "w",
    trousers: "k",
    body: halves(".mrrrr mmmmrr mmmmmr mmmkmm mmmmmm mmmkmm mmmmmm mmmkmm mmmmmm"),
    tool: {
      at: [32, 34],
      grip: [0, 1],
      art: [
        `......yy... ....wwyyww. ${PAN}`,
        `......yy... ....wwyyww. ${AIR.repeat(4)} ${PAN}`,
        `....wwyyww. ......yy... ${AIR.repeat(7)} ${PAN}`,
        `.....ww.... .....wyy... .....wyy... .....ww.... ${AIR.repeat(2)} ${PAN}`,
      ],
    },
  }),

  "pastry-chef": dressed({
    skin: "tan",
    hair: "red",
    cut: "long",
    hat: halves(
      "......wwwww ...wwwwwwww .wwwwwwwwww wwwwwwwwwww wwwwwwwwwww .wwwWwwwWww ...WWWWWWWW ...pppppppp ...pppppppp",
    ),
    shirt: "w",
    trousers: "p",
    body: apron("p"),
    tool: {
      at: [37, 34],
      grip: [5, -2],
      art: ".....r..... ....rrr.... ...wwwww... ..pwpwpwp.. ..ppppppp.. ..ppppppp.. .wwwwwwwww. .ewewewewe. .eeeeeeeee. .eeeeeeeee. sssssssssss",
    },
    other: {
      at: [8, 33],
      grip: [2, 1],
      art: ".sss. s.s.s s.s.s s.s.s s.s.s .sss. ..s.. ..d.. ..d.. ..d.. ..d..",
    },
  }),

  "sushi-chef": dressed({
    skin: "fair",
    hair: "black",
    hat: "ww...................... .ww..................... ..wwwnwwwnwwwnwwwnwww... .wwnwwwnwwwnwwwnwwwnw... ww......................",
    showsHair: true,
    brim: 17,
    shirt: "w",
    trousers: "n",
    body: ".mnnffffnnm. mmmnnffnnmmm mmmmnnnnmmmm mmmmmnnmmmmm mmmmnnmmmmmm nnnnnnnnnnnn nnnnnnnnnnnn nnnnnnnnnnnn nnnnnnnnnnnn",
    tool: {
      at: [36, 35],
      grip: [4, -2],
      art: "..oookooo.. .otookotoo. ooootkootoo .wwwwkwwww. .wwwwkwwww. ..wwwkwww.. ddddddddddd .dd.....dd.",
    },
    other: {
      at: [8, 34],
      grip: [5, -2],
      art: "..kkkkk.. .kwwwwwk. kwwrrgwwk kwwrrywwk .kwwwwwk. kkkkkkkkk kkkkkkkkk .kkkkkkk.",
    },
  }),

  butcher: dressed({
    skin: "fair",
    hair: "black",
    cut: "bald",
    face: MOUSTACHE,
    hat: halves(".....tttttt .....tttttt .....rrrrrr ttttttttttt"),
    brim: 13,
    shirt: "w",
    sleeves: "f",
    trousers: "k",
    body: ".mrmmmmmmrm. mmrmmmmmmrmm mmrrwrrwrrmm mmrrwrrwrrmm mmrrwrrwrrmm RRRRRRRRRRRR .wrrwrrwrrw. .wrrwrrwrrw. .wrrwrrwrrw. .wrrwrrwrrw.",
    tool: {
      grip: [0, 2],
      art: "sssssss* s#sssss* sssssss* sssssss* sssssss* sssssss* sssssss* sssssss* ee...... ee...... ee...... ee...... ee...... ee...... ee......",
    },
    other: {
      at: [8, 29],
      grip: [4, 11],
      art: "...ww... ...ww... ...tt... ...rr... ..rrrr.. .rrrrrr. rrrrrrrr rrpppprr rpptwppr rppwtppr .pppppp. ..pppp..",
    },
  }),

  dishwasher: dressed({
    skin: "brown",
    hair: "black",
    hat: halves(".......cc ....ww.c* ...wwwwww ..wwcwwww"),
    brim: 10,
    showsHair: true,
    shirt: "w",
    sleeves: "y",
    trousers: "n",
    legs: boots("y"),
    body: apron("q"),
    tool: {
      grip: [1, 0],
      art: [
        `......cc.. .....c*cc. .....cccc. .cc...cc.. .cc....... .......... ${PLATE}`,
        `..cc...... .c*cc..... .cccc..... ..cc...cc. .......cc. .......... .......... ${PLATE}`,
      ],
    },
    other: {
      at: [9, 31],
      grip: [4, -1],
      art: ".ww.*w.. wwwwwww. gggggggg yyyYyyyy yYyyyyYy yyyyYyyy",
    },
    beside: {
      at: [1, 41],
      art: "wwwwwwwwwww .BBBBBBBBB. wwwwwwwwwww .BBBBBBBBB. wwwwwwwwwww ..WWWWWWW..",
    },
  }),
};
