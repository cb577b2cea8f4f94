/*
 * Turns a finished office layout into wall, partitions and furniture, all as plain positions. The
 * span between the side walls and one placer are shared by the helpers, which fill the last aisle,
 * the corners beside the pantry, the empty desk cells and the ends of the rows in turn. Each
 * searches for gaps clear of crossings or walls, and a piece that finds no place is left out of
 * the result.
 */
import type { FurnitureName } from "../../pets/art/furniture.ts";
import { type OfficeLayout, pantryFeetLine } from "./layout.ts";
import {
  clearIntervals,
  createPlacer,
  type DecorPiece,
  EDGE_PAD,
  GAP,
  type Interval,
  type Placer,
  RUG_FRONT,
  type SizeOf,
} from "./placing.ts";
import { laneOf } from "./routes.ts";
import {
  crossings,
  deskBlock,
  hangWall,
  type Partition,
  pantryWalls,
  sideWalls,
  type WallBand,
  wallBand,
} from "./walls.ts";

type Names = readonly FurnitureName[];

const LEFT_CORNER: Names = ["bookshelf", "filing-cabinet", "printer", "coat-stand"];
const RIGHT_CORNER: Names = ["sofa", "floor-lamp", "plant", "meeting-table"];
const TAIL: Names = ["plant", "coat-stand", "plant-small"];
const LOUNGE_CENTRE: Names = ["meeting-table"];
const LOUNGE_ENDS = { left: "coat-stand", right: "plant-small" } as const;
const ROW_END: Names = ["plant-small"];

export interface OfficeDecor {
  readonly wall: WallBand;
  readonly partitions: readonly Partition[];
  readonly pieces: readonly DecorPiece[];
}

interface Room {
  readonly layout: OfficeLayout;
  /** Between the side walls. */
  readonly span: Interval;
  readonly placer: Placer;
}

/** Furnishes what the desks and the pantry leave of the room. */
export function computeDecor(layout: OfficeLayout, sizeOf: SizeOf): OfficeDecor {
  const { px, scene } = layout;
  const sides = sideWalls(layout);
  const side = sides[0]?.w ?? 0;
  const besidePantry = pantryWalls(layout, side);
  // The margin is the larger of the edge padding and the side wall plus a gap. Without side walls,
  // side is 0. A margin of 12 in a scene 400 wide gives a span from 12 to 388.
  const margin = Math.max(EDGE_PAD * px, side + GAP * px);
  const span = { left: margin, right: scene.w - margin };
  const room = { layout, span, placer: createPlacer(sizeOf, px) };
  return {
    wall: wallBand(layout),
    partitions: [...sides, ...besidePantry],
    // In this order: who comes first gets the table and the coat stand.
    pieces: [
      ...hangWall(layout, sizeOf),
      ...lounge(room),
      ...corners(room, besidePantry),
      ...tail(room),
      ...rowEnds(room),
    ].filter((piece) => piece !== undefined),
  };
}

/** The lower half of the last aisle. */
function lounge({ layout, span, placer }: Room): (DecorPiece | undefined)[] {
  const { pantry, aisles, px } = layout;
  const feet = pantry.y - RUG_FRONT * px;
  // Nothing here may be taller than the distance from the last aisle's lane down to the feet line.
  // Without aisles the pantry stands in for the aisle.
  const maxH = feet - laneOf(aisles.at(-1) ?? pantry);
  const taken = crossings(layout);
  // Blocks the piece's width plus a gap on both sides for later searches: with a gap of 4, a piece
  // at 100 that is 40 wide takes 96 to 144. Undefined passes through and blocks nothing.
  const take = (piece: DecorPiece | undefined) => {
    if (piece) taken.push({ left: piece.x - GAP * px, right: piece.x + piece.w + GAP * px });
    return piece;
  };
  // The gaps are computed anew at each call, so the second end also avoids what the first one
  // took. The search starts at the given end and moves inwards until a gap has room.
  const standAtEnd = (from: "left" | "right") => {
    const open = clearIntervals(span, taken).sort((a, b) => a.left - b.left);
    for (const free of from === "left" ? open : open.reverse()) {
      const [piece] = placer.stand([LOUNGE_ENDS[from]], free, feet, from, maxH);
      if (piece) return take(piece);
    }
    return undefined;
  };

  // This relies on clearIntervals giving the widest gap first. Table and rug are taken before the
  // ends are searched, so the end pieces keep clear of both. Without a table there is no rug, but
  // the ends are still tried.
  const [widest] = clearIntervals(span, taken);
  const table = take(widest && placer.centre(LOUNGE_CENTRE, widest, feet, maxH));
  const rug = take(widest && table && placer.rugUnder(table, widest));
  return [rug, table, standAtEnd("left"), standAtEnd("right")];
}

function corners(
  { layout, span, placer }: Room,
  walls: readonly Partition[],
): (DecorPiece | undefined)[] {
  const feet = pantryFeetLine(layout);
  const pantry = [layout.pantry, ...walls];
  // The corners stop at the outermost edges of the pantry and its walls. With the pantry at 100 to
  // 180 and walls 8 wide on both sides, the left corner ends at 92 and the right one starts at
  // 188.
  const left = { left: span.left, right: Math.min(...pantry.map(({ x }) => x)) };
  const right = { left: Math.max(...pantry.map(({ x, w }) => x + w)), right: span.right };
  const pieces = [
    ...placer.stand(LEFT_CORNER, left, feet, "left"),
    ...placer.stand(RIGHT_CORNER, right, feet, "right"),
  ];
  const sofa = pieces.find(({ name }) => name === "sofa");
  return [...pieces, sofa && placer.rugUnder(sofa, right)];
}

/** The empty cells of the last row of desks. */
function tail({ layout, placer }: Room): DecorPiece[] {
  const { desks, cols, cell } = layout;
  const last = desks.at(-1);
  // A single row of desks gets no tail pieces, however many of its cells are empty.
  if (!last || last.row === 0) return [];
  const pieces: DecorPiece[] = [];
  // Goes from the right edge towards the last desk: with 4 columns and the last desk in column 1,
  // it visits 3 and then 2. A name placed in one cell is dropped from the queue for the next.
  for (let col = cols - 1; col > last.col; col -= 1) {
    const left = deskBlock(layout).left + col * cell.w;
    const [free] = clearIntervals({ left, right: left + cell.w }, crossings(layout));
    const queue = TAIL.filter((name) => !pieces.some((piece) => piece.name === name));
    const piece = free && placer.centre(queue, free, last.anchor.y);
    if (piece) pieces.push(piece);
  }
  return pieces;
}

function rowEnds({ layout, span, placer }: Room): DecorPiece[] {
  const block = deskBlock(layout);
  const gap = GAP * layout.px;
  // Keeps only the parts of crossings that stick out of the desk block. With the block at 100 to
  // 300, a crossing at 80 to 120 leaves 80 to 100.
  const outside = crossings(layout).flatMap(({ left, right }) => [
    ...(left < block.left ? [{ left, right: block.left }] : []),
    ...(right > block.right ? [{ left: block.right, right }] : []),
  ]);
  const [left] = clearIntervals({ left: span.left, right: block.left - gap }, outside);
  const [right] = clearIntervals({ left: block.right + gap, right: span.right }, outside);
  // The desk in column 0 stands for its row and gives the feet line. Both sides are filled from
  // the edge nearest the desks, and a side without a free strip is skipped for every row.
  return layout.desks
    .filter(({ col }) => col === 0)
    .flatMap(({ anchor }) => [
      ...(left ? placer.stand(ROW_END, left, anchor.y, "right") : []),
      ...(right ? placer.stand(ROW_END, right, anchor.y, "left") : []),
    ]);
}
