/*
 * Holds the clothes, hats and faces that the crewlets share, as rows of palette letters parted by
 * spaces. Symmetrical pieces are written as left halves and completed by `halves`; lopsided ones
 * are written whole. Pieces in several materials are functions that swap "x" for the given letter
 * and "X" for its capital, and leave all other letters alone.
 */
import { halves } from "../pixels/stamp.ts";

/** What more than one pet wears. Where a function takes a letter, that is the garment's material. */

const of = (art: string) => (letter: string) =>
  art.replaceAll("x", letter).replaceAll("X", letter.toUpperCase());

/**
 * Covers the mouth that `drawFace` painted, four columns by two rows, with skin and a mouth of its
 * own, so the mood shows in the eyes.
 */
export const MOUSTACHE = halves(
  "......... ......... ......... ......... ......hhh ...hhhhHf ....HH.fR",
);
/**
 * The dots in the middle leave a gap, four columns wide and then two, through which the beat's
 * mouth shows.
 */
export const BEARD = halves(
  "......... ......... ......... hh....... hhh..hhhh hhhhhhh.. hhhhhhhh. .hhhhhhhh ..Hhhhhhh ....HHHHH",
);
export const GLASSES = halves("...RRRR.. RRR....RR ..R....R. ..R....R. ...RRRR..");
/**
 * The empty first row lowers the glass to row 19, where the eyes begin.
 */
export const SHADES = halves("......... ######### ..#s####. ..######. ...####..");

/**
 * Ten rows from row 27 reach row 36, over the top of the legs, which are drawn earlier.
 */
export const apron = of(
  halves(".mxmmm mmxmmm mmxxxx mmxxxx mmxxxx XXXXXX .xxxxx .xxXXX .xxXxx .xxxxx"),
);
export const suit = of(halves(".mmwwx mmMwwx mmmMwX mmmMwx mmmmMx mmmmmM mmmmmm mMMmmm mmmmm."));
export const waistcoat = of(
  halves(".xxrrw xxxrrR xxxrrw xxxxww xxxxxw xxxxxx xxxxxy xxxxxx xxxxx."),
);
export const DUNGAREES = halves(".mumMm mmuMmM MmyuuU mMuuuu mmuuUU Mmuuuu uuuuuu uuuuuu uuuuuu");
export const FATIGUES = halves(".mmmMf mmemmM mMMMmm mmymmm mmmmem emmmmm eeeeey mmmmmm mMmmem");
export const POLICE_SHIRT =
  ".mmMmnnmMmm. mmmmMnnMmmmm mmmmmnnmyyym mMMMmnnmyyym mmmmmnnmmymm mmmmmmmmmmmm kkkkkyykkkkk uuuuuuuuuuuu uuuuuuuuuuuu";
export const TURNOUT_COAT = halves(
  ".mmmMM mmymmM mmymms mmymmM yyyyys ssssSM yyyyys mmmmmM mmmmmM",
);
/**
 * The "f" bares just the shoulders of the body. Arms take their colour from `sleeves` or `shirt`,
 * so bare arms need `sleeves` of "f" as well.
 */
export const SINGLET = halves(".fmfff ffmmff fmmmmm .mmmmm .wwwww .mmmmm .mmmmm uuuuuu uuuuuu");

export const SHORTS = halves(".uuuuu .uuuu. ..fff. ..fff. .wwww. wwwww.");
export const boots = of(halves(".uuuuu .uuuu. .XXXX. .xxxx. .xxxx. xxxxx."));

/**
 * Needs `showsHair` in the outfit, or `drawHead` leaves out the hair above it.
 */
export const sweatband = of(halves("xxxxxxxxx xxxxxxxxx"));

/**
 * Written whole because the peak juts out to the right.
 */
export const cap = of(`
  ........xxxxxxxx........
  ......xxxxxxxxxxxx......
  .....xxxxxxxxwwwxxx.....
  ....xxxxxxxxxwwwxxxx....
  ...xxxxxxxxxxxxxxxxxx...
  ...xxxxxxxXXXXXXXXXXXXXX
  ...XXXXXXxxxxxxxxxxxxxxx`);

export const helmet = of(
  halves(
    "......xxxxx ....xxxxxxx ...xxXXxxxx ..xxxXxxxxx .xxxxxxxxXX .xxxxxxxxxx .XXXXXXXXXX xxxxxxxxxxx",
  ),
);

export const PEAKED_CAP = halves(
  "......nnnnn ..nnnnnnnnn nnnnnnnnnyy nnnnnnnnnyy .nnnnnnnnyy ..NNNNNNNNy ..wkwkwkwkw ..kkkkkkkkk ....kkkkkkk",
);

export const fireHelmet = of(
  halves(
    "............x ........xxxxx ......xxxxwww .....xxxxxwoo ....xxxXxxwoo ....xxxXxxwwo ....xxxXxxxww ..xxXXXXXXXXX xxxxxxxxxxxxx xxx..........",
  ),
);

export const STRAW_HAT = halves(
  "..........yyyyy .........yyyYyy ........yyyyyyy ........yYyyyyY ........rrrrrrr yy..yyyyrrrrrrr .yyyyyYyyyyYyyy ...yyyyyyyyyyyy",
);

/** Two wisps that take turns, to stand above something hot. */
export const steaming = (art: string): [string, string] => [
  `...^..^ ..^..^. ..^..^. ...^..^ ....... ${art}`,
  `..^..^. ...^..^ ...^..^ ..^..^. ....... ${art}`,
];
