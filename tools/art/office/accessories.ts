/*
 * Draws what a character wears. An accessory paints in up to two passes, one before the body and
 * one after the face, and finds its place from the wearer's measured rows and edges instead of
 * fixed coordinates, so that it fits bodies of different shapes. Art strings use the letter m for
 * the wearer's accent colour, which is handed over at each stamp. Views from the back and the side
 * often need a drawing or an order of their own.
 */
import type { Canvas } from "../pixels/canvas.ts";
import {
  block,
  both,
  dye,
  grown,
  type Mask,
  oval,
  rows,
  solid,
  stroke,
  union,
  without,
} from "../pixels/masks.ts";
import { CHARCOAL, COLOURS, type Ramp, ramp, WHITE } from "../pixels/palette.ts";
import { halves, stamp, stampCentred } from "../pixels/stamp.ts";
import { eyeGap } from "./face.ts";
import type { Room } from "./shapes.ts";

/** A body with the places on it that something can be worn. */
export interface Wearer extends Room {
  readonly body: Mask;
  /** The middle of the face and the chest, which moves as the character turns. */
  readonly front: number;
  /**
   * The row on which hats end: a crown fills the rows above it.
   */
  readonly head: number;
  /**
   * The top row of open eyes. The neck is counted from here, so moving the eyes moves whatever
   * hangs at the neck too.
   */
  readonly eyes: number;
  readonly ears: number;
  readonly neck: number;
  /** The body's outermost pixel in a row, on the left (-1) or the right (1). */
  edge(row: number, side: number): number;
  /** A colour that stands out on this body. */
  readonly accent: Ramp;
}

/**
 * What `behind` paints is covered by the legs and body that follow. `over` comes after the face,
 * but before the prop and the arms that lie in front.
 */
export interface Accessory {
  behind?(canvas: Canvas, wearer: Wearer): void;
  over(canvas: Canvas, wearer: Wearer): void;
}

/**
 * Moves the tones one step down: the old shade serves as base and the old base as light. The
 * outline stays.
 */
const darker = (colour: Ramp) => ramp(colour.outline, colour.shade, colour.shade, colour.base);

/** Something on the chest, which is out of sight from behind. */
const onChest = (art: string, right: number): Accessory => ({
  // The shift to the right counts only from the front. From the side the art sits on `front`
  // itself, which has already moved with the turn.
  over(canvas, { facing, front, neck, turn, accent }) {
    if (facing === "north") return;
    stampCentred(canvas, art, front + (turn ? 0 : right), neck, { letters: { m: accent } });
  },
});

/** A cloth around the neck, which hangs a little lower in the middle. */
function collar({ body, cx, neck }: Wearer, height: number): Mask {
  // The grown body lets the cloth stand out past the skin. With neck 40 and height 4, the 16
  // middle columns fill rows 40 to 43 and those further out 39 to 42.
  return both(grown(body), (x, y) => {
    const sag = Math.abs(x + 0.5 - cx) > 8 ? -1 : 0;
    return y >= neck + sag && y < neck + sag + height;
  });
}

/** The upper half of a ball that sits on the head. */
function crown({ cx, head, top }: Wearer): Mask {
  // The oval's middle lies on the head row and its height adds 3, so the dome rises three rows
  // above the body's top whatever the head's size.
  return both(oval(cx, head, 11.5, head - top + 3, 2.2), rows(0, head - 1));
}

const TIE = "mmmm .MM. .mm. mmmy mmym mymm mmmy mmym .mm.";

const PACK = halves(`
  .bbbebbb
  bBbbebbb
  bBbbebbb
  .BBBeBBB
  .ddddddd
  .dddeddd
  .DDDeDDD
  .mmmwmmm
  .mmmmmmm
  .mmddddd
  .mmDDDDw
  .mmMmmmm
  .mmMmmmm
  .mmMMMMM
  ..mmmmmm`);

const PACK_FROM_SIDE = `
  ....bbbbbbbb
  ...bBBbbebbb
  ...bBbBbebbb
  ....BBBBeBBB
  ..dddddddddd
  ..dddeddddDd
  ..DDDeDDDDDD
  ..mmmwmmmmmm
  ..mmmmmmmmmm
  ddddmmmmmmmm
  DwDDmmmmmmmm
  mmmMmmmmmmmm
  mmmMmmmmmmmm
  mmmMmmmmmmmm
  MMMMmmmmmmmm
  ..mmmmmmmmmm
  ...mmmmmmmmm`;

export const ACCESSORIES: Readonly<Record<string, Accessory>> = {
  headphones: {
    behind(canvas, wearer) {
      const { cx, top, turn } = wearer;
      // From the side the band runs across the head and can't be hidden by it, so `over` draws it
      // then.
      if (turn) return;
      const { row, reach } = ears(wearer);
      // A larger oval less a smaller one leaves an arch about 2.5 pixels thick. Only the half down
      // to the ears is kept.
      const band = without(
        oval(cx, row, reach + 2, row - top + 3),
        oval(cx, row, reach - 0.5, row - top + 0.6),
      );
      solid(canvas, both(band, rows(0, row)), WHITE);
    },
    over(canvas, wearer) {
      const { cx, top, turn, accent } = wearer;
      const { row, reach } = ears(wearer);
      const options = { letters: { m: accent } };
      if (turn) {
        // The cup sits 8 pixels from the middle, away from the way the character looks: facing
        // east with cx 32 it is centred on 24.
        const x = cx - turn * 8;
        solid(
          canvas,
          stroke(1.4, [x, row], [x + turn, top + 4], [cx - turn * 3, top], [cx, top]),
          WHITE,
        );
        const cup =
          "..kkkk.. .kkkkkk. kkmmmmkk kkm*mmkk kkmmmmkk kkmmmMkk kkmMMMkk .kkkkkk. ..kkkk..";
        stampCentred(canvas, cup, x, wearer.eyes - 2, options);
        return;
      }
      const cup = "...kk .mmkk mmmkk m*mkk mmmkk mmmkk mmmkk mmmkk .mmkk ...kk";
      // The two offsets differ because `stamp` takes the left column of art five wide. With cx 32
      // and reach 11 the cups cover columns 18 to 22 and 41 to 45, which mirror each other.
      stamp(canvas, cup, cx - reach - 3, row - 4, options);
      stamp(canvas, cup, cx + reach - 2, row - 4, { ...options, mirrored: true });
    },
  },

  scarf: {
    over(canvas, wearer) {
      const { cx, neck, turn, sway, accent, facing } = wearer;
      const band = collar(wearer, 4);
      solid(canvas, band, accent);
      // Two columns of every six turn white. Adding 61 keeps the remainder from going negative on
      // the left and puts a stripe on cx - 1 and cx, the middle of the neck.
      dye(
        canvas,
        both(band, (x) => (x - cx + 61) % 6 < 2),
        accent,
        WHITE,
      );
      const options = { letters: { m: accent }, mirrored: turn < 0 };
      if (turn) {
        // The second drawing is the first upside down, so the loose end flaps as the sway changes
        // sign. It trails from the edge at the character's back.
        const flying =
          sway > 0
            ? "m.mwwmm... .mmwwmmmww m.mwwmmmww .....mmmww"
            : ".....mmmww m.mwwmmmww .mmwwmmmww m.mwwmm...";
        stampCentred(canvas, flying, wearer.edge(neck, -turn) - turn * 4, neck - 1, options);
      } else {
        const end = "mmmmm mmmmm MMMMM wwwww wwwww mmmmm mmmmm wwwww mmmmm m.m.m";
        // The end changes sides from behind, so that it hangs from the same shoulder in both
        // views.
        stampCentred(canvas, end, cx + (facing === "north" ? -5 : 5), neck + 1, options);
      }
    },
  },

  pocket: onChest(
    `
    .pp.......
    .ww...rr..
    .yy...rr..
    .yY...rw..
    bbbbbbbwbb
    bbbbbbbbbb
    BBBBBBBBBB
    bcbbbbbbcb
    bbbbbbbbbb
    bcbbbbbbcb
    bbbcbbcbbb
    ..bbbbbb..`,
    6,
  ),

  sprout: {
    over(canvas, { cx, top, sway }) {
      const leaves = `
        .......llll
        lll...lllgl
        lgll..llgll
        llgll.lgll.
        .llggglll..
        .....g.....
        .....g.....`;
      // Seven rows from top - 6 put the stem's last pixel on the body's top row.
      stampCentred(canvas, leaves, cx, top - 6, { mirrored: sway < 0 });
    },
  },

  beanie: {
    over(canvas, wearer) {
      const { cx, top, head, sway, accent } = wearer;
      // The bobble goes first, so that the dome covers its lower part. It alone follows the sway.
      solid(canvas, oval(cx + sway, top - 5.5, 3.1, 3.1), WHITE);
      const dome = crown(wearer);
      solid(canvas, dome, accent, 2);
      dye(
        canvas,
        both(dome, (x, y) => y === head - 6 + ((x >> 1) % 2)),
        accent,
        WHITE,
      );
      const cuff = oval(cx, head, 13, 2.4, 6);
      solid(canvas, cuff, accent);
      dye(
        canvas,
        both(cuff, (x) => x % 2 === 0),
        accent,
        darker(accent),
      );
    },
  },

  glasses: {
    over(canvas, { facing, front, eyes, turn, edge }) {
      if (facing === "north") {
        for (const side of [-1, 1])
          canvas.rect(edge(eyes + 1, side) - 1, eyes + 1, 3, 1, CHARCOAL.outline);
        return;
      }
      // Uses the same gap as the face does, so each lens stays centred on its eye when the
      // character turns.
      const lenses = [-1, 1].map((side) =>
        oval(front + side * eyeGap(turn), eyes + 2.5, 4.2, 3.9, 2.6),
      );
      const glass = union(...lenses);
      const [from, to] = [edge(eyes + 1, -1), edge(eyes + 1, 1)];
      // Taking the glass out last also removes the part of the bar that would cross the lenses.
      const frame = without(union(grown(glass), block(from, eyes + 1, to - from + 1, 1)), glass);
      canvas.fill((x, y) => frame(x, y) && CHARCOAL.outline);
      // Tints the skin seen through the glass. It tries each body colour, since a shape may bring
      // a skin other than the wearer's own colour.
      for (const colour of Object.values(COLOURS))
        dye(canvas, glass, colour, ramp("", "#cfe6f5", "#eaf7ff", "#ffffff"));
    },
  },

  bowtie: onChest(
    `
    mm........mm
    mmmm....mmmm
    m*mmmMMmmmmm
    mmmmmMMmm*mm
    mmmm....mmmm
    mm........mm`,
    0,
  ),

  backpack: {
    // From the front it is worn a little askew, or nobody would see it.
    behind(canvas, { eyes, turn, facing, edge, accent }) {
      if (facing === "north") return;
      const side = turn ? -turn : 1;
      // The pack's middle lies 5 pixels outside the body's edge, so roughly half of its 12 columns
      // would stay in sight once the body is drawn.
      const x = edge(eyes + 6, side) + side * 5;
      stampCentred(canvas, PACK_FROM_SIDE, x, eyes - 4, {
        letters: { m: accent },
        mirrored: side > 0,
      });
    },
    over(canvas, { body, cx, eyes, neck, turn, facing, accent }) {
      if (facing === "north")
        return stampCentred(canvas, PACK, cx, eyes + 2, { letters: { m: accent } });
      // From the side only the strap nearest the back is drawn.
      for (const side of turn ? [-turn] : [-1, 1]) {
        const strap = stroke(
          1.3,
          [cx + side * 15, neck - 4],
          [cx + side * 9.5, neck - 1],
          [cx + side * 8.5, neck + 3],
          [cx + side * 8.5, neck + 12],
        );
        // The strap starts 15 pixels from the middle, which may be beyond a slim body, so it is
        // cut to the body.
        solid(canvas, both(strap, body), accent);
        stampCentred(canvas, "www WWW", cx + side * 8.5, neck + 3, { flat: true });
      }
    },
  },

  cap: {
    over(canvas, wearer) {
      const { cx, top, head, turn, facing, accent } = wearer;
      const towards = turn || (facing === "north" ? -1 : 1);
      solid(canvas, oval(cx, top - 3, 2, 1.4), accent);
      // One row lower than a beanie's dome, so that it meets the peak. Its height grows by the
      // same row, which leaves the upper end where it was.
      const dome = crown({ ...wearer, head: head + 1 });
      solid(canvas, dome, accent, 2);
      if (facing === "north") {
        stampCentred(canvas, ".##. #### wwww", cx, head - 2, { flat: true });
        return;
      }
      dye(
        canvas,
        both(dome, oval(cx + towards * (turn ? 7 : 3), head, 6, head - top + 1)),
        accent,
        WHITE,
      );
      solid(
        canvas,
        oval(cx + towards * (turn ? 11 : 8), head + 0.5, turn ? 8 : 11, 1.9, 3),
        accent,
      );
    },
  },

  flower: {
    over(canvas, { cx, head, turn, facing }) {
      // The flower keeps to one side of the head, so it changes sides between the front and back
      // views.
      const x = cx + (turn ? -turn * 5 : facing === "north" ? 9 : -9);
      stampCentred(canvas, "..ggg .gggg ggg..", x + 7, head - 5);
      const daisy = `
        ....www....
        ...wwwww...
        .ww.www.ww.
        wwwwWyWwwww
        wwwwyyywwww
        .wwWyyoWww.
        ..wwwowww..
        .wwwwWwwww.
        .wwww.wwww.
        ..ww...ww..`;
      stampCentred(canvas, daisy, x, head - 6, {
        letters: { w: ramp(WHITE.outline, COLOURS.pink.base, WHITE.light, WHITE.light) },
      });
    },
  },

  bandana: {
    over(canvas, wearer) {
      const { cx, front, neck, turn, facing, accent } = wearer;
      const options = { letters: { m: accent } };
      const knot = "mm....mm mmmMMmmm .mmMMmm. .mm..mm. mm....mm";
      // A triangle that loses 1.2 pixels on each side per row: 11.5 at the neck, 0.7 nine rows
      // down, and nothing on the tenth.
      const corner: Mask = (x, y) =>
        y >= neck && Math.abs(x + 0.5 - front) < 11.5 - (y - neck) * 1.2;
      const cloth =
        facing === "north"
          ? collar(wearer, 2)
          : union(collar(wearer, 2), both(corner, grown(wearer.body)));
      // Here the knot precedes the cloth, which covers its inner end. From behind it is in full
      // view, so it is stamped last.
      if (facing !== "north")
        stampCentred(
          canvas,
          knot,
          wearer.edge(neck, turn ? -turn : 1) + (turn ? -turn : 1) * 2,
          neck - 3,
          options,
        );
      solid(canvas, cloth, accent);
      // Dots fall on every second row, four columns apart, and shift by two from one dotted row to
      // the next.
      const dots: Mask = (x, y) => (y - neck) % 2 === 1 && (x - front + 60 + y - neck) % 4 === 0;
      dye(canvas, both(cloth, dots), accent, WHITE);
      if (facing === "north") stampCentred(canvas, knot, cx, neck - 1, options);
    },
  },

  tie: {
    // Without a shirt to lie on, it would pass for a tongue.
    over(canvas, { body, front, neck, facing, colour, accent }) {
      // Makes the shirt by dyeing the body's own colour, so pixels of other colours stay as they
      // are.
      dye(canvas, both(body, rows(neck, neck + 20)), colour, WHITE);
      canvas.fill((x, y) => y === neck - 1 && body(x, y) && colour.outline);
      if (facing === "north") return;
      stampCentred(canvas, halves("S...... .S..... ..S..SS ...SS.."), front, neck, { flat: true });
      stampCentred(canvas, TIE, front, neck, { letters: { m: accent } });
    },
  },
};

/** What each colour of body wears. */
export const ACCENTS: Record<keyof typeof COLOURS, Ramp> = {
  blue: COLOURS.orange,
  mint: COLOURS.red,
  orange: COLOURS.teal,
  purple: COLOURS.yellow,
  pink: COLOURS.blue,
  yellow: COLOURS.blue,
  teal: COLOURS.red,
  red: COLOURS.yellow,
  lime: COLOURS.purple,
  lavender: COLOURS.blue,
  coral: COLOURS.teal,
  sky: COLOURS.red,
};

function ears({ cx, ears: row, edge }: Wearer): { row: number; reach: number } {
  // Measures the left side only and uses it for both. A head narrower than 11 pixels from the
  // middle still gets 11: with cx 32, an edge on 18 gives 14 and one on 25 gives 11.
  return { row, reach: Math.max(11, cx - edge(row, -1)) };
}
