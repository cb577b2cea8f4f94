/*
 * Draws the crewlet that serves food and drink, as outfits for `dressed`. Clothes come from the
 * wardrobe, mostly as functions that take the letter of a material, while the things in the hands
 * are drawn here. `dressed` paints those things before the hands, so the fingers lie over glasses,
 * bottles and trays.
 */
import { halves } from "../../pixels/stamp.ts";
import { dressed } from "../figure.ts";
import { apron, BEARD, cap, MOUSTACHE, steaming, suit, waistcoat } from "../wardrobe.ts";

/**
 * Two pictures of one thing should keep the same size and the same place for the grip, since one
 * `at` and one `grip` serve both. So the sommelier's versions differ in just the third row, where
 * the wine leans left and then right. The waiter's hand at [37, 30] with grip [5, -2] puts the
 * 11-column tray in columns 32 to 42, centred on the hand, with its last row, 28, right above the
 * fingers. His cloth has grip [-1, 7], so it hangs from row 31 down to row 39.
 */
export const WAIT = {
  waiter: dressed({
    skin: "tan",
    hair: "brown",
    shirt: "w",
    trousers: "k",
    body: waistcoat("k"),
    tool: {
      at: [37, 30],
      grip: [5, -2],
      art: steaming(
        ".....y..... ...sssss... ..s*sssss.. .s*ssssssS. .sssssssSS. .SSSSSSSSS. wwwwwwwwwww",
      ),
    },
    other: { at: [9, 32], grip: [-1, 7], art: "wwww wwwW wwwW wwwW wwwW wwwW rrrr wwwW rrrr" },
  }),

  barista: dressed({
    skin: "fair",
    hair: "red",
    face: BEARD,
    hat: halves(".....ooooo ...ooooooo ..oooooooo ..oooooooo .oOoOoOoOo .oOoOoOoOo"),
    brim: 14,
    shirt: "t",
    trousers: "k",
    body: apron("e"),
    tool: {
      at: [36, 35],
      grip: [4, -2],
      art: steaming(
        "weeteeew... weeeeeew... wwwwwwwwww. wwwwwwww.w. wwwwwwwwww. .wwwwww.... bbbbbbbbb..",
      ),
    },
    other: {
      at: [10, 32],
      grip: [9, 4],
      art: "....k... ..sssss. sssssssk .sssss.k ..sss..k ..kkk..k ..sss... .sssss.. .sssss..",
    },
  }),

  sommelier: dressed({
    skin: "fair",
    hair: "grey",
    face: MOUSTACHE,
    shirt: "k",
    trousers: "k",
    body: suit("v"),
    tool: {
      at: [37, 32],
      grip: [3, 2],
      art: [
        "wcccccw wcccccw wRRcccw wRRRRRw wRRRRRw .wRRRw. ..www.. ...w... ...w... ...w... ...w... .wwwww.",
        "wcccccw wcccccw wcccRRw wRRRRRw wRRRRRw .wRRRw. ..www.. ...w... ...w... ...w... ...w... .wwwww.",
      ],
    },
    other: {
      at: [10, 35],
      grip: [6, 2],
      art: "..rr.. ..rr.. ..GG.. ..GG.. ..GG.. .gGGG. gGGGGG gGGGGG tttttt tvvttt ttvttt tttttt gGGGGG GGGGGG",
    },
  }),

  bartender: dressed({
    skin: "brown",
    hair: "black",
    face: BEARD,
    shirt: "w",
    trousers: "k",
    body: waistcoat("v"),
    tool: {
      at: [35, 28],
      grip: [0, 2],
      art: [
        "..ss.. ..ss.. .ssss. s*ssss SSSSSS s*ssss s*ssss s*ssss .ssss. .ssss. .ssss.",
        "....ss. ....ss. ..ssss. .s*ssss .SSSSSS .s*ssss s*ssss. s*ssss. ssss... ssss... ssss...",
      ],
    },
    other: {
      at: [7, 35],
      grip: [5, 2],
      art: "..........r ........gr. wwwwwwwggww .wqqqqqqqw. ..wqqqqqw.. ...wqqqw... ....www.... .....w..... .....w..... .....w..... .....w..... ...wwwww...",
    },
  }),

  "bubble-tea-maker": dressed({
    skin: "fair",
    hair: "pink",
    cut: "long",
    hat: cap("q"),
    shirt: "w",
    trousers: "q",
    body: apron("v"),
    tool: {
      at: [33, 35],
      grip: [-1, 2],
      art: [
        ".....vv.. .....vv.. ....vv... ....vv... ..wwwww.. .wwwwwww. ppppppppp .ttttttt. .ttttttt. .ttttttt. .ttt#ttt. .t#ttt#t. .ttt#ttt. .#t#t#t#. ..t#t#t..",
        ".....vv.. .....vv.. ....vv... ....vv... ..wwwww.. .wwwwwww. ppppppppp .ttttttt. .tttt#tt. .t#ttttt. .ttttt#t. .tt#tttt. .tttt#tt. .#t#ttt#. ..t#t#t..",
      ],
    },
  }),
};
