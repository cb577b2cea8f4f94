/*
 * Draws the soldier crewlet as outfits for `dressed`. They share one uniform, which each pet
 * spreads first and then overrides with its own hat, body or brim. The held things that would
 * clutter the table, or that need two pictures, stand above it.
 */
import { halves } from "../../pixels/stamp.ts";
import { dressed, type Outfit } from "../figure.ts";
import { boots, FATIGUES, helmet, MOUSTACHE, SHADES } from "../wardrobe.ts";

/**
 * `satisfies` checks the keys but keeps `shirt`, `trousers` and `body` as present strings. With a
 * `Partial<Outfit>` annotation they would become optional, and `dressed` would refuse the spread.
 * The brim belongs to the helmet: eight rows that end in row 16 start in row 9. A pet with another
 * hat must check whether 16 still fits.
 */
const UNIFORM = {
  shirt: "a",
  trousers: "a",
  body: FATIGUES,
  legs: boots("e"),
  hat: helmet("a"),
  brim: 16,
} satisfies Partial<Outfit>;
/**
 * The handle is column 1 of the last three rows. The sergeant's grip [2, 0] puts it at column 34,
 * under the left edge of his three-pixel hand.
 */
const LOUDHAILER =
  "......ww. ....wwww. rrwwwwww. rrwwwwww. rrwwwwww. .k..wwww. .k....ww. .k.......";
/**
 * `glint` is one whole row of nine letters. The scout's two versions move each bright spot one
 * column to the right.
 */
const binoculars = (glint: string) =>
  `.kk...kk. .kk...kk. kkkkskkkk kkkkskkkk kkkk.kkkk kkkk.kkkk ${glint} cccc.cccc .cc...cc.`;

/**
 * The spread must come first in each outfit, or the uniform would replace the pet's own hat and
 * body. A negative grip sets the art beside the hand: the scout's [-1, 3] at [33, 31] starts the
 * binoculars in column 34 and ends them in row 34. For the rifle and the launcher, `twoHanded`
 * lifts the left hand by the same amount as the right, so both stay on the weapon. That hand has a
 * place but no art, because the weapon is drawn once, as the tool.
 */
export const SOLDIER = {
  sergeant: dressed({
    ...UNIFORM,
    skin: "brown",
    hair: "black",
    face: MOUSTACHE,
    hat: halves(
      "...........ddd ..........dddD .........ddDdd ........dddddd ........dddddy ........eeeeey dddddddddddddd .DDDDDDDDDDDDD",
    ),
    brim: 15,
    body: halves(".mmmMy mmmmyy mmmyym mmyymy mmymyy mmmyym mmyymm eeeeey mmmmmm"),
    tool: { at: [35, 31], grip: [2, 0], art: LOUDHAILER },
  }),

  scout: dressed({
    ...UNIFORM,
    skin: "tan",
    hair: "red",
    hat: `
      .................gg.....
      ...............gggl.....
      .......aaaaaaaaggl......
      .....aaaAAaaaaagaaa.....
      .....aaaaaaaeeagaaa.....
      .....eeeeeeeeeeeeee.....
      ..aaaaaaaaaaaaaaaaaaaa..
      aaaaaaaaaaaaaaaaaaaaaaaa`,
    brim: 15,
    body: halves(".yyyyy mmmyyy mMMmyY mmmmmy mmmmmy emmmmm eeeees mmmmmm mMmmem"),
    tool: { at: [33, 31], grip: [-1, 3], art: [binoculars("c*cc.c*cc"), binoculars("cc*c.cc*c")] },
    other: {
      at: [11, 34],
      grip: [10, 1],
      art: "tttTttTttt tgtTtrTrtt ggtTttrttt tttTtrTrtt tetetTTttt tttTtcTtgt ettTcccTgg",
    },
  }),

  "combat-medic": dressed({
    ...UNIFORM,
    skin: "fair",
    hair: "fair",
    cut: "long",
    hat: halves(
      "......aaaaa ....aaaawww ...aaaawwwg ..aaaaawggg .aaaaaawggg .aaaaaawwwg .AAAAAAAwww aaaaaaaaaaa",
    ),
    tool: {
      at: [37, 32],
      grip: [5, 9],
      art: "...kkkk... ...k..k... rrrrrrrrrr rrrr**rrrr rrrr**rrrr rr******rr rr******rr rrrr**rrrr rrrr**rrrr rrrrrrrrrr",
    },
    other: {
      at: [8, 33],
      grip: [2, 2],
      art: "..s.. ..s.. ..s.. .www. .ccw. .ccc. .ccw. .ccc. wwwww ..w.. ..w.. .www.",
    },
  }),

  rifleman: dressed({
    ...UNIFORM,
    skin: "tan",
    hair: "brown",
    twoHanded: true,
    other: { at: [16, 35] },
    tool: {
      at: [29, 35],
      grip: [24, 1],
      art: `
        .............kkkkkc.................
        ..............k.k.................k.
        dddd......kkkkkkkkkkkkkkkkkkssssssss
        ddddddddddddddddddddddddddddd.......
        dddddddd...k.k.kkk..................
        dddd........k..kkk..................`,
    },
  }),

  "rocket-soldier": dressed({
    ...UNIFORM,
    skin: "fair",
    hair: "brown",
    face: SHADES,
    twoHanded: true,
    other: { at: [16, 37] },
    tool: {
      at: [28, 37],
      grip: [26, 0],
      art: `
        ......................kk.......rrr......
        kk....................kc......rrrrrr....
        kkkssssssssyksssssssssssssskkwrr*rrrrr..
        kkkssssssssykssssssssssssssk.wrrrrrrrrrr
        kkkSSSSSSSSYKSSSSSSSSSSSSSSkkwrrrrrrrr..
        kk............k...........k...rrrrrr....
        ..............k...........k....rrr......`,
    },
  }),
};
