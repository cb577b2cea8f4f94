/*
 * Paints office furniture onto a canvas, one method for each piece. The methods keep no state
 * between calls: each works from back to front, so a later call covers what an earlier one left
 * there, and swapping two calls changes the picture. Art strings hold rows parted by white space,
 * in which a dot leaves the pixel empty.
 */
import { oval, solid } from "../pixels/masks.ts";
import { mirrored } from "../pixels/stamp.ts";
import { box, type Drawing, ENAMEL, METAL, OAK, paint, SLATE, thing, WALNUT } from "./materials.ts";

export const WORKPLACE = {
  desk(canvas) {
    // The legs and drawers start on row 17, which is also the last row of the desk top drawn over
    // them, so no gap opens between them.
    box(canvas, 3, 17, 3, 14, WALNUT);
    box(canvas, 6, 17, 32, 7, WALNUT);
    box(canvas, 38, 17, 15, 14, OAK);
    for (const y of [19, 25]) {
      canvas.rect(39, y + 4, 13, 1, OAK.shade);
      paint(canvas, "EEEEE", 43, y + 1);
    }
    box(canvas, 1, 1, 54, 17, OAK);
    canvas.rect(1, 14, 54, 1, OAK.light);
    canvas.rect(1, 15, 54, 3, OAK.shade);
    // The laptop is seen from behind: its screen faces whoever sits at the desk.
    canvas.rect(20, 12, 20, 1, OAK.shade);
    box(canvas, 19, 1, 18, 10, METAL);
    canvas.rect(19, 10, 18, 1, SLATE.base);
    paint(canvas, ".**. **** **** .**.", 26, 3);
    thing(canvas, "wwwwwwww wSSSSSww wwwwwwww wSSSSSSw wwwwwwww wSSSwwww wwwwwwww", 5, 4);
    thing(canvas, "bEEEb.. bbbbbbb bbbbb.b bbbbbbb BBBBB..", 44, 6);
    paint(canvas, ".t t. .t", 45, 2);
  },

  chair(canvas) {
    thing(
      canvas,
      `
      ..........sss..........
      ..........sss..........
      ..........sss..........
      ..........sss..........
      ......sssssssssss......
      .sssssss..sss..sssssss.
      sss.......sss.......sss
      kkk.......kkk.......kkk
      kkk.......kkk.......kkk`,
      6,
      41,
    );
    solid(canvas, oval(18, 18, 15, 17, 5), SLATE, 2);
    for (const y of [9, 17, 25]) canvas.rect(7, y, 22, 1, SLATE.shade);
    for (const x of [1, 31]) thing(canvas, "kkkk kkkk .ss. .ss. .ss. .ss. .ss.", x, 29);
    solid(canvas, oval(18, 37, 14, 4, 4), SLATE, 2);
  },

  bookshelf(canvas) {
    box(canvas, 1, 1, 17, 33, OAK);
    const shelves = [
      "rr........... rr.bb.yy..... ttgbb.yy.q... rrgttryy.qq.. rrgbbrtt..qq. rrgbbryy..qq. RRGBBRYY...QQ",
      "............. ........g.g.. bbyy.....gg.. bbttqq..ggg.. ttyyqq..rrr.. bbyytt..rrr.. BBYYQQ..RRR..",
      "...........bb ........rr.bb ......ggrrytt .yyyy.ttrrybb rrrrt.ggttybb bbbbt.ggrrybb BBBBT.GGRRYBB",
    ];
    // Shelves lie ten rows apart. For i = 1 the dark back fills rows 13 to 20, the seven rows of
    // books stand on 14 to 20, and the board follows on row 21.
    for (const [i, books] of shelves.entries()) {
      canvas.rect(3, 3 + i * 10, 13, 8, WALNUT.outline);
      paint(canvas, books, 3, 4 + i * 10);
      canvas.rect(3, 11 + i * 10, 13, 1, OAK.light);
    }
  },

  "filing-cabinet"(canvas) {
    box(canvas, 1, 1, 12, 22, METAL);
    canvas.rect(1, 1, 11, 2, METAL.light);
    for (const y of [3, 10, 16]) {
      canvas.rect(1, y, 12, 1, SLATE.light);
      paint(canvas, ".**. .... KKKK", 5, y + 2);
    }
  },

  printer(canvas) {
    box(canvas, 2, 15, 16, 7, WALNUT);
    paint(canvas, "..E.. .dEd. ..E.. ..E..", 8, 17);
    thing(canvas, "******** ******** ******** ******** ********", 6, 1);
    // The body starts on row 5 and hides the last row of the paper drawn before it, so the paper
    // seems to stick in the printer.
    box(canvas, 1, 5, 18, 9, ENAMEL);
    canvas.rect(1, 5, 18, 2, METAL.shade);
    paint(canvas, "g.r", 14, 8);
    canvas.rect(4, 10, 12, 2, SLATE.outline);
    thing(canvas, "******** *SSSSSS* ******** *SSSS*** ********", 6, 11);
  },

  "meeting-table"(canvas) {
    for (const x of [1, 38]) thing(canvas, x < 9 ? CHAIR : mirrored(CHAIR), x, 3);
    thing(
      canvas,
      "....eeee.... ....eeee.... ....eeee.... ....eeee.... ....eeee.... ..eeeeeeee.. eeeeeeeeeeee",
      17,
      15,
    );
    solid(canvas, oval(23, 10, 16, 5.5, 2.6), WALNUT);
    solid(canvas, oval(23, 8, 16, 5, 2.6), OAK);
    // Colours the part of the lower oval that shows below the upper one, which gives the top its
    // thick front edge. Elsewhere the result is false and the pixel keeps its colour.
    canvas.fill(
      (x, y) =>
        y > 9 && oval(23, 10, 16, 5.5, 2.6)(x, y) && !oval(23, 8, 16, 5, 2.6)(x, y) && OAK.shade,
    );
    paint(canvas, "***** *SSS* *****", 12, 7);
    thing(canvas, "wEw. wwww www.", 30, 7);
    thing(canvas, "g.g.g .ggg. ..g.. .bbb. .bbb. .bbb.", 21, 1);
  },

  "coat-stand"(canvas) {
    // 42 rows from row 1 bring the pole down to row 42, right above the feet on 43.
    thing(canvas, "dd ".repeat(42), 6, 1);
    thing(canvas, "....dddd.... ..dddddddd.. ddd..dd..ddd dd...dd...dd", 1, 43);
    thing(canvas, "d....dd....d dd...dd...dd .dddddddddd.", 1, 8);
    thing(canvas, "..kkkk.. ..kkkk.. ..rrrr.. kkkkkkkk", 3, 1);
    thing(
      canvas,
      `
      ...bb...
      ..BbbB..
      .bbBBbb.
      bbbbBbbb
      bBbbBbBb
      bBbyBbBb
      bBbbBbBb
      bBbbBbBb
      bBbyBbBb
      bBbbBbBb
      bBbbBbBb
      BBbyBbBB
      .bbbBbb.
      .BBbBBB.
      .bbbBbb.
      .bbbBbb.
      bbbbBbbb
      bbbbBbbb`,
      1,
      11,
    );
    thing(canvas, "rr rr tt rr rr tt rr rr tt rr rr rr", 11, 11);
  },
} satisfies Record<string, Drawing>;

/**
 * Read when the table's method is called, after the module has loaded, so it can stand below. Its
 * 19 rows, placed from row 3, end on row 21 like the table's foot.
 */
const CHAIR = `
  qq.....
  qq.....
  qq.....
  qq.....
  qq.....
  qq.....
  qq.....
  qq.....
  qq.....
  qq.....
  qqqqqqq
  qqqqqqq
  QQQQQQQ
  e....e.
  e....e.
  e....e.
  e....e.
  e....e.
  e....e.`;
