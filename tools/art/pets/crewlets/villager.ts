/*
 * Draws the villager crewlet as outfits for `dressed`, with the scenery that some of them have at
 * their feet. Pictures that move are built from a fixed part and a changing part, so that the two
 * versions cannot drift apart. `place` shows the first of two pictures in steps 0 and 1 and the
 * second in steps 2 and 3.
 */
import { halves } from "../../pixels/stamp.ts";
import { dressed } from "../figure.ts";
import { apron, BEARD, boots, cap, SHORTS, steaming } from "../wardrobe.ts";

/**
 * Seven rows, put last in both pictures of the blacksmith's sparks. Art is placed by its bottom,
 * so the anvil keeps rows 35 to 41 although one picture is ten rows high and the other eleven.
 */
const ANVIL =
  "sssssssssssss ..sssssssssss ....SSSSSSS.. ......kkk.... ......kkk.... ....kkkkkkk.. ...kkkkkkkkk.";
/**
 * `fish` is a run of whole rows that also carry the rod's own column, so each version must
 * continue the "d" from the row above to the row below. Both versions have nine rows; another
 * number would change the rod's length from picture to picture.
 */
const rod = (fish: string) =>
  `.....dddd. ...dd...w. ..d.....w. ..d.....w. .d......w. .d......w. ${fish} d......... d......... d......... d.........`;
/**
 * `eyes` is five letters wide, the breadth of the face. Moving the "*" one column to the left
 * makes the sheep glance aside.
 */
const sheep = (eyes: string) => `
  ...www.......
  .kkwwwkk.ww..
  ..kkkkkwwwww.
  ..${eyes}wwwwww
  ..kkkkkwwWwww
  ...kpkwwwwwww
  ...wwwwWwwww.
  ....wwwwwww..
  ....k.k.k.k..
  ....k.k.k.k..`;

/**
 * A grip with a negative second number rests the thing on top of the hand: the baker's hand at row
 * 35 covers rows 34 to 36, and grip [4, -2] ends the pie in row 33. The shepherd's crook has 6 +
 * 26 = 32 rows and grip 9, so from a hand at row 32 it reaches down to row 41, level with the
 * soles. The blacksmith's shirt "f" is the skin, which bares his arms and whatever his apron
 * leaves open. The courier's body is written at full width because its strap runs aslant and
 * cannot be mirrored.
 */
export const VILLAGER = {
  baker: dressed({
    skin: "fair",
    hair: "fair",
    hat: "........wwwwwwwww.... ....wwwwwwwwwwwwwwww. ..wwwwwwwwwwwwwwwwwww .wwwwwwwwwwwwwwwwwwww ..wwwWWwwwwwWWwwwwww. ..tttttttttttttttt... ..tttttttttttttttt...",
    shirt: "c",
    trousers: "e",
    body: apron("w"),
    tool: {
      at: [36, 35],
      grip: [4, -2],
      art: steaming("..ddddddd.. .ddtddtddt. ddtddtddtdd ddddddddddd .DDDDDDDDD."),
    },
    other: {
      at: [9, 34],
      grip: [5, 4],
      art: ".dd.... dddd... dttd... dddt... .dddd.. .dttd.. .dddt.. .dddd.. ..dttd. ..dddt. ..dddd. ..dttd. ...dddt ...dddd ...dddd ...dddd ....dd.",
    },
  }),

  blacksmith: dressed({
    skin: "tan",
    hair: "black",
    cut: "bald",
    face: BEARD,

    shirt: "f",
    trousers: "k",
    body: apron("e"),
    tool: {
      at: [35, 33],
      grip: [3, 2],
      art: `ssssssss s*ssssss ssssssss SSSSSSSS ${"...dd... ".repeat(10)}`,
    },
    beside: {
      at: [1, 41],
      art: [
        `..y.....o.... ............. ....oyyyo.... ${ANVIL}`,
        `.o.......y... .....y....... ............. ....royyr.... ${ANVIL}`,
      ],
    },
  }),

  fisherman: dressed({
    skin: "fair",
    hair: "grey",
    face: BEARD,
    hat: halves(
      "........yyyy ......yyyyyy .....yyyyyyy ....yyyyyyyy ....YYYYYYYY ..yyyyyyyyyy .yyyyyyyyyyy yyyy........",
    ),
    brim: 17,
    shirt: "y",
    trousers: "n",
    legs: boots("g"),
    body: halves(".mmmMM mmmmmM mmmmkM mmmmmM mmmmkM mMMmmM mmmmkM mmmmmM mmmmmM"),
    tool: {
      at: [33, 34],
      grip: [0, 1],
      art: [
        rod(
          ".d.....cc. .d....c#cc .d....cccw d.....bccw d.....bccw d......cc. d......cc. d.....bbbb d.....b..b",
        ),
        rod(
          ".d.....cc. .d....c#cc .d....cccw d.....bccw d.....bccw d.....ccc. d....bcc.. d...bbb... d.....b...",
        ),
      ],
    },
    beside: {
      at: [2, 41],
      art: ".b.b..... ..c..o.o. ..cc..o.. sssssssss .SSSSSSS. .sssssss. .sssssss. ..sssss..",
    },
  }),

  shepherd: dressed({
    skin: "brown",
    hair: "brown",
    hat: halves(
      ".........ggg .......ggggg ......gggggg .....ggggggg .....eeeeeee gggggggggggg .ggggggggggg",
    ),
    shirt: "g",
    trousers: "e",
    body: halves(".tttmm ttttmm tTttmm ttttmm ttTtmm ttttmm eeeeey tttuuu uuuuuu"),
    tool: {
      at: [35, 32],
      grip: [0, 9],
      art: `..dddd.. .dddddd. dd....dd dd....dd dd....dd dd...dd. ${"dd...... ".repeat(26)}`,
    },
    other: { at: [13, 31] },
    beside: { at: [1, 41], art: [sheep("k*k*k"), sheep("*k*kk")] },
  }),

  "delivery-courier": dressed({
    skin: "tan",
    hair: "black",
    hat: cap("r"),
    shirt: "r",
    trousers: "n",
    legs: SHORTS,
    body: ".emmwwwwmmm. meemmwwmmmmm mmeemmmmyymm mmmeemmmmmmm mmmmeemmmmmm mmmmmeemmmmm mmmmmmeemmmm uuuuuuueeuuu uuuuuuuueeuu",
    tool: {
      at: [36, 36],
      grip: [4, -2],
      art: "...ddtdd... ...ddtdd... ...ddddd... ...DDDDD... ddddttddddd ddddttddddd ddddttddddd ddddddddddd dkddddwwwwd kkkdddwkkwd dkddddwwwwd ddddddddddd",
    },
    other: {
      at: [10, 33],
      grip: [9, 0],
      art: "Swwwwwwww wSwwwwwSw wwSwwwSww wwwSrSwww wwwwrwwww wwwwwwwww",
    },
  }),
};
